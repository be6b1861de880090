/** Workflows, their settings, and storyboards. */
export const WORKFLOWS_ENGLISH: Readonly<Record<string, string>> = {
  '选择 ComfyUI 节点': 'Choose a ComfyUI node',
  '运行这段内容？': 'Run this?',
  'ComfyUI 节点…': 'ComfyUI node…',
  '搜索 ComfyUI 节点': 'Search ComfyUI nodes',
  搜索节点或分类: 'Search nodes or categories',
  'ComfyUI 节点分类路径': 'Category',
  全部分类: 'All categories',
  'ComfyUI 节点目录': 'ComfyUI nodes',
  未找到匹配的节点: 'No node found',
  '{page} / {pages} 页 · {count} 个节点': 'Page {page} of {pages} · nodes: {count}',
  '暂时读不到 ComfyUI 的节点。请先启动 ComfyUI。': 'ComfyUI does not tell its nodes. Start it first.',
  '正在读取 ComfyUI 的节点…': 'Reading the nodes of ComfyUI…',
  '当前的 ComfyUI 没有这个节点。': 'This ComfyUI does not have this node.',
  运行: 'Run',
  '{name} 副本': '{name} (copy)',
  打开设置: 'Open the settings',
  '已得到 {count} 个结果': 'Results: {count}',
  未选择: 'None chosen',
  'ComfyUI 文生图': 'ComfyUI: picture from words',
  'ComfyUI 音效': 'ComfyUI: sound from words',
  '尺寸倍数（多数新模型适合 2）': 'Size × (2 suits most newer models)',
  采样步数: 'Steps',
  提示词引导强度: 'Prompt strength',
  投影目标: 'Projection',
  '当前工作流尚未确认这些模型参数，请刷新参数菜单后重试。':
    'The workflow doesn’t know these settings. Read its settings again, then retry.',
  '当前模型参数无效。': 'These settings don’t fit the model.',
  按本格的景别与机位拍摄: 'as framing and camera of this cell say',
  '暂未取得所选模型的参数定义。可重新读取；已填参数和素材会保留。':
    'The settings of this model aren’t known yet. Read them again; what you entered is kept.',
  '此模型需要适配参数。请明确选择模型或点击重试自动适配。':
    'This model has to be adapted first. Choose it again, or retry.',
  '正在自动检查模型参数与运行时适配…': 'Finding out how to run this model…',
  '正在重新自动适配所选模型…': 'Adapting the model again…',
  '当前版本还不能自动适配模型。': 'This version can’t adapt models by itself yet.',
  完整模型组成文件: 'Part of a model',
  '由已配置运行时的模型包共同使用，不作为独立发声或生成模型启动适配。':
    'Used by a model that is set up already. It can’t generate by itself.',
  'ComfyUI 工作流依赖': 'For ComfyUI workflows',
  '此运行方式使用 ComfyUI 组件。请在本地或远程 ComfyUI 服务中选择完整工作流运行。':
    'It needs ComfyUI. Choose a whole workflow there.',
  '{kinds}生成依赖': 'Part of a model ({kinds})',
  '{products} 的组成文件；必须与完整工作流和其余依赖一起使用，不能单独当作生成模型。':
    'Part of {products}. It works only within the whole workflow, with its other files.',
  '已识别为 {family}；语言模型不参与图像/视频/音频/3D 生成。':
    '{family}: language models make no pictures, videos, sounds or 3D models.',
  图像生成: 'Makes pictures',
  '3D生成': 'Makes 3D models',
  '{name}；已登记运行时适配器 {adapter}，执行前仍会实时探测。':
    '{name}, run by {adapter}. It is checked before each run.',
  '已识别为 {family}，但尚无可验证运行时；当前不能用于生成。':
    '{family}: nothing that is set up here can run it yet.',
  用途未确认: 'Unknown purpose',
  '只确认这是模型文件；尚不能确认产品用途或执行方式，需要 Agent 检查并建立受限适配器。':
    'It is a model file. What it is for, an agent has to find out.',
  '以原图为参考逐格生成；机位通过提示词表达，完成后需检查主体一致性和各格角度。输出像素尺寸由图像模型管理。':
    'Each cell is made from the picture, with its camera told in words. Check subject and angles afterwards. The model decides the size.',
};
