import type { MessageTable } from './message-table.ts';

/** What a check of a whole canvas found. */
export const CANVAS_CHECK_MESSAGES: MessageTable = {
  canvas_file_not_object: ['工程文件必须是 JSON 对象', 'The project file must be a JSON object'],
  canvas_lists_missing: [
    '工程文件缺少 nodes 或 edges 数组',
    'The project file has no list of nodes or edges',
  ],
  hidden_assets_invalid: [
    'hiddenAssetIds 必须是非空字符串数组',
    'hiddenAssetIds must be a list of texts that are not empty',
  ],
  hidden_assets_repeated: ['hiddenAssetIds 包含重复资产 id', 'hiddenAssetIds names an asset twice'],
  node_id_missing: ['nodes[{index}] 缺少有效 id', 'nodes[{index}] has no valid id'],
  node_id_repeated: ['存在重复节点 id: {id}', 'Two cards have the id {id}'],
  node_ids_repeated: ['存在重复节点 id', 'Two cards have the same id'],
  node_type_invalid: ['节点 {id} 类型无效', 'The type of card {id} is not known'],
  node_position_invalid: ['节点 {id} 坐标无效', 'Card {id} has no valid position'],
  node_mode_positions_invalid: [
    '节点 {id} 分模式坐标无效',
    'Card {id} has no valid position in one of the modes',
  ],
  node_size_invalid: ['节点 {id} 尺寸无效', 'Card {id} has no valid size'],
  node_data_invalid: ['节点 {id} 内容无效', 'The content of card {id} is not valid'],
  node_ports_invalid: ['节点 {id} 的自定义端口声明无效', 'Card {id} declares ports that are not valid'],
  node_parent_missing: [
    '节点 {id} 引用了不存在的父分组 {parentId}',
    'Card {id} is in a group that is gone: {parentId}',
  ],
  node_parent_no_group: [
    '节点 {id} 的父节点 {parentId} 不是分组',
    'Card {id} is in {parentId}, which is no group',
  ],
  groups_in_circle: ['分组层级存在循环：{id}', 'Groups hold each other in a circle: {id}'],
  edge_id_missing: ['edges[{index}] 缺少有效 id', 'edges[{index}] has no valid id'],
  edge_id_repeated: ['存在重复边 id: {id}', 'Two links have the id {id}'],
  edge_purpose_invalid: ['边 {id} 的用途无效', 'The purpose of link {id} is not known'],
  edge_end_missing: ['边 {id} 引用了不存在的节点', 'Link {id} leads to a card that is gone'],
  edge_into_own_group: ['边 {id} 不可连接分组的自身成员', 'Link {id} joins a group with what is in it'],
  edge_repeated: ['存在重复 derivation 边：{id}', 'Link {id} is there twice'],
  edge_ports_invalid: [
    '边 {id} 的端口不存在或数据类型不匹配',
    'The ports of link {id} are gone or do not fit',
  ],
  edge_port_declaration_invalid: [
    '边 {id} 的端口声明无效',
    'The ports of link {id} are not declared as they should be',
  ],
  edge_port_declaration_failed: [
    '边 {id} 的端口声明无效：{reason}',
    'The ports of link {id} are not declared as they should be: {reason}',
  ],
  edge_source_port_unknown: [
    '边 {id} 的源端口未在 {type} 定义',
    'Link {id} begins at a port that {type} does not have',
  ],
  edge_target_port_unknown: [
    '边 {id} 的目标端口未在 {type} 定义',
    'Link {id} ends at a port that {type} does not have',
  ],
  edge_port_types_differ: ['边 {id} 的端口数据类型不匹配', 'The ports of link {id} do not fit'],
  story_review_head_invalid: ['storyReview 元数据无效', 'The story review is not valid'],
  story_review_arc_invalid: [
    'storyReview 张力曲线无效',
    'The tension curve of the story review is not valid',
  ],
  story_review_shot_repeated: ['storyReview Shot 身份重复', 'The story review names a shot twice'],
  story_review_out_of_date: [
    'storyReview 派生分析结果已过期',
    'The findings of the story review are out of date',
  ],
};
