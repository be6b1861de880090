/** The page on which a creation begins. */
export const HOME_ENGLISH: Readonly<Record<string, string>> = {
  首页: 'Home',
  '想创作什么？': 'What do you want to make?',
  '描述你想做的，比如一支短片、一张海报或一段旁白…': 'A short film, a poster, a voice-over…',
  '不使用 Skill': 'No skill',
  精选: 'Ideas',
  工作流: 'Workflows',
  Skill: 'Skills',
  本地模型: 'Models on this computer',
  从这里开始: 'Begin with this',
  看看灵感: 'Show ideas',
  灵感: 'Ideas',
  启动后显示: 'Show after the start',
  用它开始: 'Begin with it',
  视频模型示例: 'Video model sample',
  '视频、画面、声音和网页，随意查看和改动。': 'Videos, pictures, sounds and pages to look at and to change.',
  打开示例: 'Open the sample',
  '正在打开…': 'Opening…',
  使用: 'Use',
  '用工作流“{title}”创作：': 'Use the workflow “{title}” to make ',
  '当前运行时不支持新建项目，请重启应用后重试。': 'No project can be begun here. Start Fabrio again.',
  '磁盘空间不足，请清理空间后重试；已有项目不受影响。':
    'The disk is full. Make room and try again. Your projects are as they were.',
  '没有写入项目位置的权限，请更换项目目录或检查目录权限后重试。':
    'Fabrio may not write where your projects are. Choose another folder, or allow it there.',
  '项目保存位置不可用，请在设置中检查项目目录后重试；已有项目不受影响。':
    'The folder of your projects can’t be reached. Look after it in the settings. Your projects are as they were.',
  '创建项目失败，请稍后重试；已有项目不受影响。':
    'The project could not be begun. Try again in a while. Your projects are as they were.',
  '本地服务暂时没有响应，请确认应用服务已启动后重试。':
    'The service on this computer doesn’t answer. Try again in a while.',
  '目录暂时不可用，请稍后重试。': ' can’t be shown at the moment. Try again in a while.',
  短片: 'Short film',
  广告: 'Advertising',
  故事: 'Story',
  设定: 'Character',
  教育: 'Learning',
  春天的短片: 'A short film about spring',
  '为一支一分钟的春天主题短片想三个开头，选一个写成分镜，并为每个镜头建一张图片卡。':
    'Think of three beginnings for a one-minute film about spring. Turn one of them into shots, with a picture card for each.',
  产品海报: 'A poster',
  '帮我做一张产品海报：先问清楚产品和风格，再给出三个构图方案，各建一张图片卡。':
    'Help me make a poster for a product. First ask about the product and the style, then suggest three layouts, each on a picture card.',
  儿童绘本: 'A picture book',
  '写一个八页的儿童绘本故事，每页一段文字和一张插图的画面描述，依次排在画布上。':
    'Write a picture book of eight pages for children. Give each page its text and describe its picture, in order on the canvas.',
  播客片头: 'A podcast intro',
  '为一档讲城市故事的播客写一段二十秒的片头词，并建一张配音卡。':
    'Write a twenty-second intro for a podcast about city stories, and make a card for its voice.',
  角色设定: 'A character',
  '设计一个故事主角：写出性格、外貌和服装，再为正面、侧面和表情各建一张图片卡。':
    'Invent the hero of a story: character, looks and clothes. Make a picture card each for the front, the side and the face.',
  旅行短视频: 'A travel clip',
  '把一次海边旅行整理成三十秒的短视频脚本，按镜头排好时间，并说明每个镜头需要什么素材。':
    'Turn a trip to the sea into the script of a thirty-second clip. Time its shots and say what each of them needs.',
  音乐短片: 'A music video',
  '为一首安静的钢琴曲设计一支音乐短片的画面节奏，写成分镜表。':
    'Find the rhythm of pictures for a quiet piano piece, and write it down as a list of shots.',
  科普动画: 'An explainer',
  '用一分钟解释为什么天空是蓝色的：写旁白，并为每一句设计一个简单的画面。':
    'Explain in one minute why the sky is blue. Write the narration, and a simple picture for each sentence.',
  查看全部创作: 'All projects',
};
