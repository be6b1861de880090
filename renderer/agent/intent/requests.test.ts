// What people really write, with what each of them wants. The words of `words.ts` change only together with a row here.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decideAgentRoute } from './route-decision.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from './tool-refusals.ts';

/**
 * Each key is the artifact that decideAgentRoute must give for the texts below it, with no skill,
 * workflow or other input. 'general' holds more than small talk: questions about making media,
 * requests that forbid tools, and plain work on cards also end there. "Fix the workflow in
 * ComfyUI", for one, passes the media checks without a match and is then caught by COMFY, as
 * "workflow" stands four characters before the name.
 */
const REQUESTS: Readonly<Record<string, readonly string[]>> = {
  'image.generate': [
    '画一张海报',
    '帮我生成一张赛博朋克风格的城市图片',
    '给这个故事制作三张插画',
    '做一张海报？不，先生成一张封面',
    '不要忘记生成图片',
    '先别管视频，生成一张小猫的图片',
    '画一只在雨里撑伞的猫的插画',
    '请生成一张海报，标题写“生成视频”',
    '用刚才的文案生成一张配图的海报',
    'Draw a picture of a lighthouse at night',
    'Generate an image of a red fox in the snow',
    'make a movie poster for a heist film',
    "Don't forget to create a poster for the show",
    'Please create three illustrations for chapter one',
    'paint a quiet harbour in watercolours',
  ],
  'image.edit': [
    '把这张图片的背景去掉',
    '裁剪选中的图片',
    '给海报加水印，把图片调亮一点并编辑文字',
    '修图',
    '擦除图片里的路人',
    '这张照片太暗了，去掉右边的垃圾桶',
    'crop this image to a square',
    'Edit the selected photo',
    'rotate the picture by 90 degrees',
  ],
  'video.generate': [
    // An id is no word, whatever letters it holds.
    '用视频节点 79176f4e-2658-499d-aaf1-35ecd83d3936 的已保存配置生成一次视频',
    '生成一段海边日落的视频',
    '制作一个产品宣传短片',
    '拍一段猫咪跳舞的动画',
    '把这三张图片做一个视频',
    '把这张图变成视频',
    '让这张照片动起来',
    'turn this picture into a short video',
    'Generate a video of waves breaking on rocks',
    'create a short animation of a dancing robot',
    'render a clip of the city at dawn',
  ],
  'video.edit': [
    '给视频加字幕',
    '把视频放大到4K',
    '修改这段视频的颜色',
    'trim the video to ten seconds',
    'stabilize this video',
  ],
  'audio.generate': [
    '配一段温柔的旁白',
    '给这段话生成配音',
    '朗读“从前有一座山”',
    '把“Dear Anna.”读出来',
    '把这段台词念一遍',
    'Read this text aloud',
    '生成一段轻快的背景音乐',
    'create a new voice for the narrator',
    'Generate background music for the intro',
    'make a sound effect of a closing door',
  ],
  'audio.edit': [
    '识别这段录音里说了什么',
    '把录音转成文字',
    '给录音降噪',
    'transcribe the recording',
    'denoise this audio',
  ],
  'audio.voice_change': ['把旁白换成男声', '换一个音色', '让配音的声音更温柔'],
  '3d.generate': ['生成一个椅子的3D模型', '用这张图重建三维模型', 'Create a 3D model of a chair'],
  'media.inspection': [
    '检查一下这段视频',
    '查看选中的图片',
    'Check the images on the canvas',
    '只检查这张图片，不要修改',
  ],
  'text.planning': [
    '写一个60秒的视频脚本',
    '给新品写一段宣传文案',
    '帮我润色这段剧本',
    '整理一份拍摄大纲',
    '设计一段图片提示词',
    'Write a video script about bees',
    'draft a storyboard for a toothpaste ad',
    'write the copy for our landing page',
  ],
  'canvas.drawing': ['在绘图节点里画一朵花', '修复选中的绘图动画节点', 'draw a star in the drawing node'],
  'canvas.text-generation': ['运行这个文本节点', '用文本节点续写第二段'],
  'canvas.custom-node': [
    '做一个自定义节点，用来管理镜头清单',
    'Make a card type for shot lists in CSV',
    '给节点增加一个预览界面',
  ],
  'capability.build': ['写一个技能来批量改文件名', '帮我开发一个插件', 'build a connector for our wiki'],
  'comfyui-workflow': ['打开ComfyUI工作流看看哪里断了', 'Fix the workflow in ComfyUI'],
  'application.configuration': [
    '切换到深色主题',
    '把界面语言改成英文，这是设置',
    '关闭通知',
    'Switch to dark mode',
    'turn off notifications',
  ],
  'model.configuration': [
    '安装一个图片生成模型',
    '帮我装一下语音模型',
    '检查模型配置',
    'Install a video model',
    '更新模型配置里的默认步数',
  ],
  'clip.attach': ['把这个素材放到时间线', 'Add this to the timeline'],
  'workspace.read': ['读取文件 notes.md', '打开“生成视频.md”', 'Read the file plan.txt'],
  'workspace.write': ['把结果保存到 plan.md', '新建一个文件 todo.txt，写上三件事', 'Save this to a file'],
  general: [
    '你好',
    '谢谢，很好看',
    '现在几点了？',
    '这个项目里有多少张卡片？',
    '整理一下画布',
    '删除所有空的卡片',
    '把左边的卡片移到右边',
    '添加一个文本卡片，写上“片头”',
    '不要调用任何工具，解释一下转场',
    '怎么生成图片？',
    '为什么生成视频这么慢',
    '什么是分镜',
    '不要生成图片，说说你的想法',
    '上次生成的图片在哪个文件夹',
    '你已经生成了几张图片',
    '介绍一下生成图片的功能',
    'Hello there',
    'Tidy up the canvas',
    'Delete the empty cards',
    'How do I generate an image?',
    'Do not generate an image, just tell me what you think',
    'What can you do?',
    'Explain how video generation works',
    'Without using any tools, explain what a jump cut is',
    'Group the cards about the hero',
    'Make a list of all the pictures',
    'Create a table of the videos on the canvas',
    'Make the video card wider',
    'Make a note about the audio',
    'Draw a line under the heading',
    '把图片卡片放大一点',
    '修改图片的标题',
    '做一个视频选题表',
  ],
};

/**
 * Without a workflow or a chosen skill the decision is an owned route. Should one be delegated
 * after all, its kind is returned, which is no key of the table, and the row shows up as wrong.
 */
const artifactOf = (userText: string): string => {
  const decision = decideAgentRoute({ userText });
  return decision.kind === 'owned-route' ? decision.route.artifact : decision.kind;
};

test('each request is taken for what it is', () => {
  const rows = Object.entries(REQUESTS).flatMap(([artifact, requests]) =>
    requests.map((request) => ({ request, artifact })),
  );
  // An emptied table would leave nothing to be wrong and pass, so a minimum is asked for.
  assert.ok(rows.length >= 100);
  // All misread requests are gathered before comparing, so one failure shows each of them with
  // what it was taken for. A change to a word list often moves several rows at once.
  const wrong = rows
    .map(({ request, artifact }) => ({ request, artifact, taken: artifactOf(request) }))
    .filter(({ artifact, taken }) => artifact !== taken);
  assert.deepEqual(wrong, []);
});

test('what is only handed over or quoted asks for nothing', () => {
  // The last line asks for a video edit after a line break: what follows the label is handed over
  // to the end, not just to the end of its line.
  const handedOver = `整理画布\n\n提示词原文：生成一段视频，画一张海报，删除所有卡片。\n给视频加字幕`;
  // The forms of quoting differ on purpose: title marks, Chinese and straight quotes, a Windows
  // path and a relative one. In the last row the apostrophe of "it's" must not be taken for the
  // opening quote.
  for (const request of [
    handedOver,
    '整理画布，参考《画一张海报》',
    '整理画布，标题是“生成一段视频”',
    '整理画布，说明在 "C:\\片子\\生成视频.txt"',
    '整理画布，见 docs/生成一张图片.md',
    'Tidy the canvas, as in "generate a video"',
    "Tidy the canvas, it's in 'generate an image'",
  ]) {
    // Tidying the canvas is 'general' by itself, so any other artifact can only have come from the
    // quoted words.
    assert.equal(artifactOf(request), 'general', request);
  }
});

test('whoever forbids tools or changes is heard, until he allows them again', () => {
  const noTools = [
    '不要调用任何工具，解释一下转场',
    'no tools',
    'Please do not use any tools here',
    '别用工具，直接说',
  ];
  // Each of these has words of a ban without being one: a double negative (不得不 means "must"), a
  // ban taken back in the next clause, a quoted title, a limit to needless tools, or a picture or
  // story about someone without tools. A false match is costly, as decideAgentRoute tests the ban
  // before it looks at the kind of request and would answer with no capabilities. The quoted title
  // has to be handled by forbidsToolUse itself, because createRequestTools passes it the text
  // unmasked.
  const tools = [
    '不得不使用工具',
    '不要调用工具，然后使用所需工具完成',
    '画一张海报',
    'use the tools that you need',
    '标题是“不要调用工具”',
    'Never use tools you don’t need',
    'Draw a carpenter without tools',
    '画一个不用工具修车的机器人',
    'Write a story about a man who must never use tools',
  ];
  for (const request of noTools) assert.equal(forbidsToolUse(request), true, request);
  for (const request of tools) assert.equal(forbidsToolUse(request), false, request);

  // A question about what could be deleted asks for no deletion, and a translation can be given in
  // words, so both still count as looking.
  const onlyLooks = [
    '只检查这张图片，不要修改',
    '只看看画布上有什么',
    '仅分析这段剧本，不要改动任何内容',
    'Only check the canvas, do not change anything',
    'Just look at this image',
    'Look at the canvas without changing it',
    '看看这张卡片，不要改它',
    '哪些卡片可以删掉？先不要动',
    'Translate this text, don’t change anything on the canvas',
  ];
  // Here the ban covers only a part, such as the original, the wording or the position, while
  // something else is to be changed. A plain order outweighs even a sweeping ban: "Make the title
  // bigger. Don’t change anything." is a change. Taking one of these for read-only would have
  // refusalOf block the very edit that was asked for.
  const changes = [
    '检查画布，然后删除重复的卡片',
    '看看这张图片，不要修改原图，生成一张新的海报',
    '不要修改标题，移动卡片',
    'Check the canvas and fix the links',
    '整理画布',
    '把这段翻译成英文放到旁边，不要改原文',
    '给标题换个颜色，不要改内容',
    '只检查错别字并改正',
    'Put the summary next to it without changing it',
    'Rename the group. Don’t move it',
    'Colour the cards blue without moving them',
    'Make the title bigger. Don’t change anything.',
    'My file is read-only. Make a copy of it',
    'Rename the cards so that it’s clear how they belong together, don’t move them',
    '把没什么用的卡片删掉，不要改内容',
    'Don’t delete anything, just hide the old pictures',
    'Only look at the first card and continue its story on a new card',
  ];
  for (const request of onlyLooks) {
    // Without a third argument the method counts as one that makes changes.
    assert.equal(isInspectionOnlyRequest(request, 'canvas.edit'), true, request);
    // The false says that the method only reads, as refusalOf does for a method whose nature is
    // 'read'. Reads must stay open, or a request to look could not be served.
    assert.equal(isInspectionOnlyRequest(request, 'canvas.get', false), false, request);
  }
  for (const request of changes)
    assert.equal(isInspectionOnlyRequest(request, 'canvas.edit'), false, request);
});
