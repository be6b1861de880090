/** What a check of a project, a file or a story found. */
export const CHECKS_ENGLISH: Readonly<Record<string, string>> = {
  '工程文件必须是 JSON 对象': 'The project file must be a JSON object',
  '工程文件缺少 nodes 或 edges 数组': 'The project file has no list of nodes or edges',
  'hiddenAssetIds 必须是非空字符串数组': 'hiddenAssetIds must be a list of texts that are not empty',
  'hiddenAssetIds 包含重复资产 id': 'hiddenAssetIds names an asset twice',
  '存在重复节点 id': 'Two nodes have the same id',
  'storyReview 元数据无效': 'The story review is not valid',
  'storyReview 张力曲线无效': 'The tension curve of the story review is not valid',
  'storyReview Shot 身份重复': 'The story review names a shot twice',
  'storyReview 派生分析结果已过期': 'The findings of the story review are out of date',

  张力变化不足: 'Too little tension',
  张力突变: 'Sudden tension',
  高潮强度偏弱: 'Weak climax',
  高张力持续过久: 'Tense for too long',
  '连续至少三个段落保持在 75 以上，缺少释放会削弱后续高潮的辨识度。':
    'Three parts or more stay above 75. Without a release, the climax after them stands out less.',
  高潮后缺少释放: 'No release after the climax',
  升压缺少铺垫: 'A rise without a setup',
};
