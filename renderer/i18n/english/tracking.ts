/** Things that are followed through a film, and the effects on them. */
export const TRACKING_ENGLISH: Readonly<Record<string, string>> = {
  '对象 {number}': 'Object {number}',
  跟踪对象: 'Object',
  添加对象: 'Add an object',
  移除对象: 'Remove this object',
  跟踪方式: 'How it is followed',
  '平面（跟随透视）': 'Plane, in perspective',
  '点（只跟随位置）': 'Point, only its place',
  '局部变形（布料、面部）': 'Soft shape, such as cloth or a face',
  '把四角放到对象上。之后若跟偏，到那一刻再移动四角。':
    'Put the corners on the object. Where it is lost later, move them again at that moment.',
  校正: 'Corrections',
  移除校正: 'Remove this correction',
  对象从这一刻起不在画面里: 'From here on it is out of the picture',

  添加效果: 'Add an effect',
  局部效果: 'Effect',
  移除效果: 'Remove this effect',
  马赛克: 'Mosaic',
  明暗: 'Brightness',
  抹除: 'Erase',
  补全方式: 'What takes its place',
  按边缘补全: 'Filled in from the edges',
  填充底色: 'One colour',
  选择图片: 'Choose a picture',

  重构图: 'Framing',
  画面保持原样: 'The picture stays as it is',
  以此对象防抖: 'Hold the picture steady on it',
  画面跟随此对象: 'The picture follows it',
  原画幅: 'Format of the video',
  '跟丢时隐藏效果，继续处理': 'Where it is lost, go on without the effects',
};
