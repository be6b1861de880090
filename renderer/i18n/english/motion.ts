/** Motion scripts of drawings. */
export const MOTION_ENGLISH: Readonly<Record<string, string>> = {
  动效脚本: 'Motion script',
  'Fabrio动效.vmg': 'Fabrio motion.vmg',
  保存可编辑动效脚本工程: 'Motion project saved',
  '已保存到当前Fabrio工程。': 'Saved in this project.',
  脚本预览: 'Preview of the script',
  脚本预览视频: 'Film of the preview',
  '打开动效工程…': 'Open a motion package…',
  工程文件: 'File of the project',
  替换素材: 'Replace this file',
  '正在准备脚本预览…': 'Preparing the preview…',
  隔离的动画预览: 'Preview in a frame of its own',
  暂停脚本动画: 'Pause',
  播放脚本动画: 'Play',
  预览定位: 'Time in the preview',
  控件: 'Controls',
  'Pro 控件': 'Controls of the composition',
  '此工程没有声明控件。': 'This project has no controls.',
  替换图层: 'Replace the layers',
  转换为图层: 'Turn into layers',
  '已转换为Fabrio图层。': 'Turned into layers.',
  '已转换为Fabrio图层，可在时间线继续编辑。': 'Turned into layers. Go on with them in the timeline.',
  '用转换结果替换本节点的图层？VMG 文件会保留。':
    'Replace the layers of this drawing? The motion project itself is kept.',
  // Said by the page in which scripts run.
  '入口需要 export default 函数。': 'The script needs a function as its "export default".',
  '入口需要返回 prepareFrame(time)。':
    'The function of the script has to answer an object with prepareFrame(time).',
  '动画时间无效。': 'This time is not in the animation.',
  '工程素材不存在。': 'The script uses a file that its project doesn’t have.',
  '工程视频素材无法解码。': 'A film of the project can’t be played.',
};
