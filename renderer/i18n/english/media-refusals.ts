/** What the tools for films, sounds, drawings and pictures say when they can't do what was asked. */
export const MEDIA_REFUSALS_ENGLISH: Readonly<Record<string, string>> = {
  '无法读取视频信息，请重新选择原视频。': 'This film can’t be read. Choose it again.',
  '视频没有音轨，无法识别语音生成字幕。': 'This film has no sound to make subtitles from.',
  '字幕语音识别服务未正确装配，请检查本地语音识别环境。': 'Nothing here recognises speech.',
  '请先选择现有字幕再导出带字幕视频。': 'Choose the subtitles first.',
  '字幕输出尚未齐备，未保存部分结果。': 'The subtitles are incomplete. Nothing was saved.',
  '视频没有独立字幕轨。画面中的字幕请使用“指定区域修补”，不能通过删除字幕轨消除。':
    'This film has no subtitle track. Subtitles that stand in its picture go by mending that area.',
  '请选择字幕轨删除、自动识别修复或指定区域修补。': 'Choose how the subtitles are to go.',
  '自动字幕消除的专用模型服务未正确装配。': 'The models that remove subtitles are not set up.',
  '请指定视频内有效的字幕修补区域。': 'Mark an area within the picture.',
  '修补区域需在视频四边至少保留 2 像素，以便采样周围画面。':
    'Leave at least 2 pixels between the area and each edge of the picture.',
  '请指定视频时长内有效的字幕修补起止时间。': 'Choose a part that lies within the film.',
  '字幕修复模型声明无效。': 'A model for subtitles is not named as it should be in config/media-tools.json.',
  '字幕修复实际运行设备与配置不一致。': 'Removing the subtitles ran on another device than the chosen one.',

  '绘图动画：视频导出图层缓存总面积不能超过 1600 万像素。':
    'Drawing: its layers have more than 16 million pixels together. Make some of them smaller.',
  '绘图动画：导出格式应为 MP4 或透明 MOV。': 'Drawing: its film is an MP4, or a transparent MOV.',
  '绘图动画处理环境不可用。': 'The program that makes films of drawings can’t be used.',
  '绘图动画导出需要本地 CPU Python（Pillow）、中文字体和 FFmpeg，请检查处理环境。':
    'This needs FFmpeg, a Python with Pillow and a font. Name them in FABRIO_DRAWING_PYTHON and FABRIO_DRAWING_FONT.',
  '动画使用的项目图片已不可用。': 'A picture of this animation is gone.',
  '动画图片不能超过 32 MB。': 'A picture in an animation can have 32 MB at most.',
  '导出期间动画图片发生变化，请重新执行。': 'A picture of the animation changed meanwhile. Start again.',
  '该动画正在导出，请等待原任务结束。': 'This film is being made already. Wait until it is done.',

  '请选择受支持的跟踪数据导出格式。': 'Choose a format for the tracking data.',
  '导出期间视频或跟踪数据发生变化，导出文件已保留，尚未提交。':
    'The film or its tracking data changed meanwhile. Start again.',
  '跟踪数据不是有效的 JSON，原数据已保留。': 'The tracking data of this film are damaged.',
  '已保存的跟踪数据大小已改变。': 'The tracking data of this film have changed.',
  '已保存的跟踪数据大小已改变或超过安全读取范围。':
    'The tracking data of this film have changed, or are too large.',
  '跟踪数据的来源、时间轴或四角记录不完整，原视频与数据已保留。':
    'The tracking data don’t belong to this film, or are incomplete.',
  '已保存的跟踪方案 JSON 资产不可用或超过 64 KiB。': 'The saved tracking is gone, or larger than 64 KiB.',
  '已保存的跟踪方案文件大小已改变或超过 64 KiB。':
    'The saved tracking has changed, or is larger than 64 KiB.',
  '已保存的跟踪方案内容已改变，请重新导入后再处理。': 'The saved tracking has changed. Import it again.',
  '跟踪方案 JSON 不能超过 64 KiB；请引用方案正文，不要引用完整逐帧轨迹档案。':
    'The saved tracking is larger than 64 KiB. Choose the settings, not the data of every frame.',
  '引用的跟踪方案必须绑定原视频 SHA256。': 'The saved tracking doesn’t say for which film it is.',

  '请单独使用参考调色，不要同时叠加其他 LUT。': 'Take the colours of a reference or of a LUT, not of both.',
  '参考调色的时间点无效。': 'The chosen moment of the reference can’t be used.',
  '参考调色素材不可用，请重新选择。': 'The reference for the colours is gone. Choose another.',
  '参考调色素材已改变，请重新选择。': 'The reference for the colours has changed. Choose it again.',
  '参考调色素材内容已改变，请重新导入。': 'The file of the reference has changed. Import it again.',
  '调色分析帧无效。': 'The colours of the reference can’t be read.',

  安装包缺少内置语音识别程序: 'Fabrio’s own program for speech is missing.',
  语音模型在校验中发生变化: 'The model for speech changed while it was checked. Try again.',

  '请选择当前工程中的替换图片。': 'Choose a picture of this project to put there.',
  '局部编辑缺少有效的模型结果。': 'The model returned no picture.',
  '图片工具没有返回有效输出记录。': 'The picture tool returned nothing usable.',
  '图片工具输出身份不一致。': 'The picture tool returned another picture than it says.',
  '图片工具输出格式无效。': 'The picture tool returned no picture.',
  '图片工具实际输出尺寸不一致。': 'The picture tool returned a picture of another size than it says.',
  '图片图层输出记录无效。': 'The picture tool returned damaged layers.',
  '图片抠图产品路径无效。': 'A model for cutting out lies outside its folder.',
  '全景投影配置路径无效。': 'The panorama component lies outside its folder.',
  '三维参考图处理需要已配置的本地运行环境。': 'Pictures of 3D models need the programs for picture tools.',
  '三维参考图处理身份校验失败。': 'The picture of the 3D model has changed. Start again.',
  '三维参考图前景处理结果无效。': 'The picture of the 3D model could not be cut out.',
  '逐元素拆分工具尚未接通，请由 Agent 完成模型接入；原图已保留。':
    'The tool that takes pictures apart is not set up. The picture is unchanged.',
  '已有极区修补结果不可用，禁止重新推理覆盖历史。':
    'The earlier repair can’t be read. Nothing is written over it.',
  '极区完成状态缺少权威资产回执，禁止信任仅写在节点上的状态。':
    'The card says that it is repaired, but the project has no such picture.',
  '另一窗口已保存该全景的修补结果；当前补丁已保留，不创建重复节点。':
    'Another window has saved this repair already.',
  '极区配方记录无效，禁止重新推理。':
    'The record of the earlier repair is damaged. Nothing is written over it.',
  '历史极区几何记录无效，禁止重新推理。':
    'The record of the earlier repair is damaged. Nothing is written over it.',
  '历史极区记录无效。': 'The record of the earlier repair is damaged.',
  '水印源素材尺寸无效。': 'The size of this picture or film can’t be read.',
  '请同时设置 0 至 100 范围内的水印水平和垂直位置。':
    'Give the watermark both places, each between 0 and 100.',

  '此清晰度没有可执行的像素尺寸，请选择 1K、2K、4K 或 8K，并以当前模型的尺寸预检为准。':
    'The model doesn’t know this resolution. Choose 1K, 2K, 4K or 8K.',
  '图片局部编辑需要一个明确的最终图片输出。': 'The workflow has to return exactly one picture.',
  '图片蒙版动作无效。': 'This picture tool takes no marked area.',
  '图片区域蒙版输入无效。': 'The marked area can’t be read. Mark it again.',
  '转换后的图片超过当前模型输入上限。': 'The picture is too large for this model.',
  '标记参考图超过当前模型输入上限。': 'The marked picture is too large for this model.',
  '图片标记来源已变化，请重新选择原图。': 'The marked picture has changed. Choose it again.',
  '图片编辑动作与蒙版配方不匹配，尚未开始生成。':
    'The area was marked for another tool. Mark it again; nothing has been started.',
};
