/** The conversation with the agent beside the canvas. */
export const AGENT_CHAT_ENGLISH: Readonly<Record<string, string>> = {
  Agent: 'Agent',
  '与 Agent 的对话': 'Conversation with the agent',
  '写给 Agent': 'Write to the agent',
  发送: 'Send',
  还没有可用的语言模型: 'There is no language model yet',
  '添加一个云端服务或本机模型后，就可以在这里与 Agent 对话。':
    'Add a cloud service or a model on this computer, and talk with the agent here.',
  打开语言模型设置: 'Open language models',
  说出你想做的: 'Say what you want to make',
  'Agent 会看着画布回答，也能替你修改它。':
    'The agent sees the canvas while it answers, and can change it for you.',
  '正在回复…': 'Answering…',
  用户停止了本次请求: 'You stopped this request',
  '连接中断，本次回复的结果未知。': 'The connection broke. Nobody knows how this answer would have ended.',
  '另一个窗口正在使用这段对话。': 'Another window is using this conversation.',
  '对话暂时无法恢复，请重试加载。': 'The conversation couldn’t be opened. Try again.',
  '对话尚未保存到工程，会继续重试。': 'The conversation isn’t saved yet. Fabrio keeps trying.',
  未完成: 'not finished',
  回答: 'Answer',
  推荐: 'recommended',
  其他回答: 'Another answer',
  '输入回复…': 'Write your answer…',
  '正在规划…': 'Planning…',
  '正在核验结果…': 'Checking what was done…',
  '正在分析风格范例…': 'Looking at the examples of the style…',
  '已达到目标轮数上限。已完成的操作和核验记录已保留。':
    'All rounds for this goal are used. What was done stays, with the notes of each check.',
  '目标已停止。上一轮没有新增结果或交付内容。':
    'The agent has stopped working on this goal: the last round brought nothing new.',
  批量操作审批: 'Decide about it',
  仅本次通过: 'Allow this once',
  '上下文已用 {percent}%': '{percent}% of the memory for this conversation is used',
  'Agent 已就绪': 'The agent is ready',
  'Agent 正在处理': 'The agent is at work',
  压缩上下文: 'Shorten what is kept in mind',
  '正在压缩当前对话上下文…': 'Shortening the conversation…',
  '上下文已压缩：{before} → {after} tokens': 'Shortened: {before} → {after} tokens',
  不通过: 'Don’t allow',
  '全部通过（本次请求同类操作）': 'Allow all of this kind for this request',
  '始终允许（本项目的同一命令）': 'Always allow this command in this project',
  '确认删除 {count} 项': 'Delete these? ({count})',
  '删除目标未核对完成。': 'It isn’t certain what would be deleted.',
  '工具操作未完成，本次执行已停止。': 'This wasn’t done, and the agent has stopped.',
  工具未完成: 'The tool has not finished.',
  上下文用量暂不可用: 'How full this conversation is can’t be told right now.',
  'Agent 一直重复同一个操作，本次执行已停止。': 'The agent kept repeating itself and was stopped.',
  '对话任务仍在进行，请完成后重试退出。': 'The agent is still at work. Quit again when it has finished.',
  '正在保存并导出 Agent 动效工程。': 'The agent is filming a script. Quit again when it has finished.',
  '此任务不允许执行该操作。': 'This task may not do that.',
  '审批不属于当前任务。': 'This task has not asked for that.',
  '用户已取消当前请求。': 'You stopped this request.',
  'Fabrio正在退出，审批已取消': 'Fabrio is closing, so this was not done.',
  '前一项审批操作未完成，本次执行已停止。': 'The action before it wasn’t done, so the agent has stopped.',
  '工具参数未通过校验。': 'The agent has asked for something that can’t be read.',
  对话: 'Conversations',
  在另一个画布上: 'on another canvas',
  将选中文字添加到对话: 'Add the marked words to the conversation',
  '对话正在切换或归档，请稍后重试退出。':
    'A conversation is being changed or put away. Quit again in a moment.',
  搜索Skill: 'Search skills',
  '正在导入…': 'Adding…',
  安装: 'Install',
  '导入失败：{reason}': 'Not imported: {reason}',
  文件不可读: 'the file can’t be read',
  '已导入 {name}': '{name} is there',
  短剧漫剧: 'Short series and comics',
  专业影视: 'Film',
  商业广告: 'Advertising',
  电商: 'Shops',
  创意实验: 'Experiments',
  音频音乐: 'Sound and music',
  平台工具: 'Tools',
  我的: 'My own',
  未知模型: 'Unknown model',
  未命名模型: 'Model without a name',
  未命名服务商: 'Service without a name',
  我的工作流: 'My workflows',
  内置工作流: 'Built-in workflows',
  '{title} 预览': 'Preview of {title}',
  '对话或技能操作仍在进行，请完成后重试退出。':
    'Something is still being done in the chat. Quit again when it has finished.',
  '语言模型设置…': 'Language models…',
  参数取值: 'Value',
  '{label}说明': 'About {label}',
  '修改后会立即应用到本次运行参数。': 'A change holds for this run at once.',
  '对话正在载入，请稍后重试退出。': 'A conversation is being opened. Close the window when it is there.',
  '对话任务或附件导入仍在进行，请完成后重试退出。':
    'A message or files are still on their way into the chat. Quit again when they are there.',
  '正在重新连接会话…': 'Connecting again…',
  '与本地会话服务的连接已断开，正在第 {attempt} 次重试；期间已发生的对话不会丢失。':
    'The connection to the service on this computer broke off. This is attempt {attempt}; nothing that is said meanwhile gets lost.',
  开始目标任务: 'Pursue a goal',
  继续目标: 'Go on with the goal',
  暂停目标: 'Pause the goal',
  结束目标: 'End the goal',
  继续自动发送: 'Send what waits by itself',
  暂停自动发送: 'Hold what waits',
  提前: 'Earlier',
  立即发送: 'Send now',
  移除引用: 'Remove',
  可以引用的内容: 'What can be named',
  没有匹配的内容: 'Nothing fits',
  '正在查找…': 'Looking…',
  画布节点: 'Card',
  编辑器: 'Editor',
  连接器: 'Connector',
  '可执行 API 工作流': 'Workflow',
  已添加到对话的回复批注: 'Notes on answers that go along',
  '{count}条注释': 'Notes: {count}',
  清空注释: 'Remove all notes',
  所选文本注释: 'Notes',
  批注内容: 'Note',
  补充你的注释: 'What do you want to say about it?',
  '删除注释 {number}': 'Remove note {number}',
  添加附件: 'Add files',
  '正在导入附件…': 'Adding files…',
  重新编辑: 'Edit',
  '文本节点已变化，请重新选择节点后重试。': 'The text card has changed. Choose it again.',
  'Agent 正在执行其他任务，请稍后重试。': 'The agent is busy with something else. Try again in a while.',
  'Agent 对话尚未就绪，请稍后重试。': 'The conversation isn’t ready yet. Try again in a while.',
  '无法核对文本写入结果，请在 Agent 对话中查看执行情况。':
    'Nobody can check here whether the text was written. See the conversation.',
  'Agent 尚未将新正文写回此节点，请在对话中查看原因或重试。':
    'The agent hasn’t written a new text here. See the conversation for why, or try again.',
  等待发送的消息: 'Messages that wait',
  对话名称: 'Name of the conversation',
  重命名对话: 'Rename the conversation',
  新建对话: 'New conversation',
  归档当前对话: 'Put this one away',
  '当前对话的草稿暂时无法保存，请稍后重试切换。':
    'What you are writing can’t be saved at the moment. Try again in a while.',
  '对话记录暂时无法读取，请重试切换。': 'The conversation can’t be read at the moment. Try again.',
  '对话暂时无法归档，请稍后重试。': 'The conversation can’t be put away at the moment. Try again in a while.',
  '当前对话已归档或删除，请选择其他对话或新建对话。': 'The conversation was put away or deleted.',
  新建创作对话: 'New conversation',
  '模型请求仍在进行，请完成后重试退出。': 'A model is still answering. Quit again when it has finished.',
  'Agent bridge 请求失败': 'The request to the agent failed',
  '连接已中断，本次回复的结果未知。': 'The connection broke. Nobody knows how this answer would have ended.',
  '工程画布内容已变化；Agent 操作未写入，请基于最新画布重新生成。':
    'The canvas has changed meanwhile, so nothing was done. Ask again for the canvas as it is now.',
  '画布操作校验未通过。项目内容没有改变，请检查操作目标后重试。':
    'These edits don’t fit the canvas. Nothing has changed. Check what they are meant for and try again.',
  '时间线操作校验未通过。项目内容没有改变，请检查操作目标后重试。':
    'These edits don’t fit the timeline. Nothing has changed. Check what they are meant for and try again.',
  '画布编辑已锁定；未应用画布操作。': 'The canvas is locked. Nothing has changed.',
  '画布编辑已锁定；未应用时间线操作。': 'The canvas is locked. The timeline has not changed.',
  '画布编辑已锁定；未应用导演台操作。': 'The canvas is locked. The stage has not changed.',
  '工程版本持续变化；Agent 操作未写入，请稍后重试。':
    'The project keeps changing, so nothing was done. Try again in a while.',
  '生成设置在确认期间已变化，没有生成。请重新提出要求。':
    'The settings have changed since you were asked, so nothing was made. Ask for it again.',
  '画布操作已应用。': 'The canvas has changed as proposed.',
  '时间线操作已应用。': 'The timeline has changed as proposed.',
  '导演台操作已应用。': 'The stage has changed as proposed.',
  编辑对白: 'Edit the dialogue',
  生成对白: 'Speak the dialogue',
  修补对白: 'Mend the dialogue',
  '正在等待生成结果…': 'Waiting for what was ordered…',
  确认生成: 'Make it',
  '{name}：{settings}': '{name}: {settings}',
  新图片: 'New picture',
  新视频: 'New film',
  新音频: 'New sound',
  新模型: 'New model',
  '输入素材 {count} 项': '{count} inputs',
  '想调整的话，直接写在下面，例如“改成 8 秒”。':
    'To change something, write it below, for example “make it 8 seconds”.',
  '设置在确认前已变化，请再次确认。': 'The settings have changed meanwhile. Please confirm them again.',
  确认添加: 'Add it',
  确认拆分: 'Split it',
  节点类型: 'Kind of card',
  拆镜要求: 'How to split it',
  音画同步: 'Sound',
  '对话恢复仍在进行，请完成后重试退出。':
    'A conversation is being taken up again. Quit again when that is done.',
  开: 'On',
  关: 'Off',
  图像参考权重: 'Weight of the references',
  跟随模型: 'As the model has it',
  '成片画幅比例，决定构图与后续分镜的画面一致性':
    'The shape of the picture. Shots that follow should have the same.',
  '参考图对生成结果的影响强度：0 完全忽略参考，1 完全贴合参考':
    'How much the references count: 0 ignores them, 1 keeps to them closely.',
  '{label}可选值': 'Choices for {label}',
  '{label}设置': '{label}',
  '本次用户要求只读，不能执行修改。': 'You only wanted to know, so nothing is changed.',
  '本次用户要求不使用工具。': 'You wanted an answer without tools.',
  '操作已经执行完成，但模型没有返回正文说明。': 'It is done, but the model has said nothing about it.',
  '工具执行未全部完成，并且模型没有返回正文说明。请展开上方执行结果查看失败原因。':
    'Not everything could be done, and the model has said nothing about it. See above what failed.',
  '工具结果已返回给 Agent': 'The agent has the result',
  '模型只返回了工具指令，没有正文说明。请查看上方执行结果。':
    'The model has only acted and said nothing. See above what was done.',
  '本次核验已完成。': 'It has been checked.',
  '本次任务已达到调用次数上限，请结束本次任务后重新发起。':
    'This task has used all its requests. End it and start again.',
  '当前本机访问范围未包含此目录。可在“设置 → 语言模型”顶部的“Agent 本机访问”选择并授权目录，也可填写“授权根目录”后点击“保存授权根”。目录授权无需开启“允许完整操作”。原失败记录会保留。':
    'The agent may not use this folder. Allow it at the top of “Settings → Language models”, under “Agent access to this computer”. Full access isn’t needed for that.',
  '当前设置已关闭通用命令。可在“设置 → 语言模型”顶部的“Agent 本机访问”开启“允许完整操作”。如只需访问文件，也可以填写“授权根目录”并点击“保存授权根”。':
    'The agent may not run commands. Allow it at the top of “Settings → Language models”, under “Agent access to this computer”. For files alone, allowing their folder is enough.',
  '本次任务的调用限制或会话身份无法确认，已停止派发。':
    'Nothing more was sent: it isn’t certain what this task may use, or whose it is.',
  '服务未返回更详细的失败原因，请使用诊断码和请求编号核对运行记录。':
    'The service gives no further reason. The code and the number of the request lead to its record.',
  '我只重新处理没有成功的部分，已完成内容会保持不变。':
    'Only what hadn’t worked was done again. Everything else stays as it is.',
  '当前请求已停止或中断；工具尚未返回最终回执，实际结果未确认。':
    'The request ended before this action had answered. Nobody knows whether it was done.',
  '本次 Agent 请求已停止；已提交的媒体任务可能继续运行，请在工程中核对结果。':
    'The request was stopped. Media that were already being made may still be finished: look at the project.',
  '项目进度保存暂时失败，当前请求已暂停。已完成的媒体操作不会自动重做；请检查项目存储后恢复同一请求。':
    'The project couldn’t be saved, so the request waits. Nothing that was made is made again. Check the storage, then go on with it.',
  '模型服务连接在当前推理轮结束前中断，最后一步是否完成尚未得到确认。':
    'The connection to the model broke while it was answering. Nobody knows whether the last step was done.',
  '尚未配置图像模型，暂时无法完成这次图像操作。请打开“设置 → 生成模型”，选择图像模型后重试。':
    'There is no model for pictures yet. Choose one under “Settings → Generation models”, then try again.',
  '尚未配置视频模型，暂时无法完成这次视频操作。请打开“设置 → 生成模型”，选择视频模型后重试。':
    'There is no model for videos yet. Choose one under “Settings → Generation models”, then try again.',
  '尚未配置音频模型，暂时无法完成这次音频操作。请打开“设置 → 生成模型”，选择音频模型后重试。':
    'There is no model for sounds yet. Choose one under “Settings → Generation models”, then try again.',
  '尚未配置3D模型，暂时无法完成这次3D操作。请打开“设置 → 生成模型”，选择3D模型后重试。':
    'There is no model for 3D yet. Choose one under “Settings → Generation models”, then try again.',
  还没有可用的模型: 'There is no model for this yet',
  '生成模型设置…': 'Generation models…',
  最小化聊天: 'Minimise the chat',
  展开聊天: 'Show the chat again',
  打开应用菜单: 'Open the application menu',
  指令: 'Command',
  目标任务: 'A goal',
  '一轮接一轮地完成，直到达成目标': 'Worked on in rounds until it is reached',
  确认开始: 'Start',
  '开始“{goal}”？想调整的话，直接写下来。': 'Start “{goal}”? If you want to change something, just write it.',
  '这次请求要用的 Skill 已停用。要启用它吗？':
    'The skill for this is switched off. Do you want to switch it on?',
  '这次请求适合不同的 Skill。要用哪一个？': 'Different skills fit this. Which one should it be?',
  '选择Skill后会添加到当前输入，Agent将按照Skill的说明完成任务。':
    'The chosen skill is added to your message, and the agent works as it says.',
  会话已连接: 'The conversation is connected',
  'Agent 进度更新': 'The agent tells how far it is',
  正在生成回复: 'Writing the answer',
  '画布已更新至 revision {revision}': 'The canvas is at revision {revision}',
  'Agent 等待你的回答': 'The agent waits for your answer',
  '已回答 Agent 问题': 'You have answered the agent',
  'Agent 已完成': 'The agent is done',
  'Agent 已停止': 'The agent has stopped',
  'Agent 运行失败': 'The agent couldn’t go on',
  '思考过程 · {text}': 'Thinking · {text}',
  '正在调用 {method}': 'Using {method}',
  '{method} 等待确认': '{method} waits for your word',
  '{method} 已完成': '{method} is done',
  '{method} 调用失败': '{method} didn’t work',
  '参考文件无法读取，创作请求尚未发送。需求和参考文件已保留；请确认文件仍可读取后点击发送重试。':
    'A file can’t be read, so nothing was sent. Your words and files are still there: look whether the file can be read, then send them again.',
  '项目正在同步，参考素材暂未导入。创作请求尚未发送，需求和参考文件已保留；请稍后点击发送重试。':
    'The project is being saved, so the files have not come in and nothing was sent. Your words and files are still there: send them again in a while.',
  '参考素材导入失败，创作请求尚未发送。需求和参考文件已保留；请点击发送重试。':
    'The files could not be brought into the project, so nothing was sent. Your words and files are still there: send them again.',
  '当前项目的素材导入服务暂时不可用。创作请求尚未发送，需求和参考文件已保留；请稍后点击发送重试。':
    'Files can’t be brought into the project at the moment, so nothing was sent. Your words and files are still there: send them again in a while.',
  '操作记录已保留，但现有证据不足以完成最终核验。可以仅重试核验，不会重复执行已经完成的操作。':
    'What was done stays, but there is not enough to prove it. The check alone can be made again; nothing is done twice.',
  '对话正在恢复，补充消息仍保留，请稍后发送。':
    'The conversation is being read again. Your message is still there: send it in a while.',
  '补充消息仍保留。附件暂不可用，请核对附件后发送。':
    'Your message is still there. Something that it names can’t be used: look after it, then send it.',
  '引用的画布节点已变化，请重新选择后发送。': 'The chosen cards have changed. Choose them again.',
  '对话暂时无法恢复，本次内容尚未发送。请重试加载当前工程。':
    'The conversation can’t be read, and nothing was sent. Load the project again.',
  '当前工程对话仍在准备中，本次内容尚未发送。请稍候再试。':
    'The conversation isn’t ready yet, and nothing was sent. Try again in a while.',
  '附件仍在写入当前工程，请等待导入完成后再发送。':
    'Files are still coming in. Send the message when they are there.',
  '附件已经导入，当前工程仍在同步。请稍候再发送，不需要重复导入。':
    'The files are in, and the project is being saved. Send the message in a while; there is no need to add them again.',
  '本次操作尚未完成确认。已完成内容会保留，请核对当前工程后再试。':
    'This hasn’t been confirmed yet. What was done stays: look at the project, then try again.',
  '当前阶段暂时无法恢复。已完成阶段不会重放，请稍后从未完成阶段继续。':
    'This part can’t go on right now. Nothing that is done is done again: go on with the rest in a while.',
  '不能把其他工程的资源附加到当前对话。': 'This belongs to another project and can’t be named here.',
  '已移除 {count} 个失效项目引用；请重新选择仍然可用的工程内容后发送。':
    'What was no longer there has been taken out: {count}. Choose again what is there, then send the message.',
  '画布操作未通过校验。项目内容没有改变，请检查操作目标后重试。':
    'The canvas could not be changed that way, and stays as it is. Look what was meant, then try again.',
  '本次操作未能完成。已成功的项目内容会保留；请检查当前提示并从未完成步骤继续。':
    'This could not be finished. What has worked stays in the project: go on with the rest.',
};
