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
  '对话暂时无法读取，请稍后重新打开。':
    'The conversation can’t be read at the moment. Open it again in a while.',
  '对话尚未保存到工程，会继续重试。': 'The conversation isn’t saved yet. Fabrio keeps trying.',
  未完成: 'not finished',
  批量操作审批: 'Decide about it',
  仅本次通过: 'Allow this once',
  不通过: 'Don’t allow',
  '全部通过（本次请求同类操作）': 'Allow all of this kind for this request',
  '确认删除 {count} 项': 'Delete these? ({count})',
  '删除目标未核对完成。': 'It isn’t certain what would be deleted.',
  '工具操作未完成，本次执行已停止。': 'This wasn’t done, and the agent has stopped.',
  'Agent 一直重复同一个操作，本次执行已停止。': 'The agent kept repeating itself and was stopped.',
  '对话任务仍在进行，请完成后重试退出。': 'The agent is still at work. Quit again when it has finished.',
  对话: 'Conversations',
  在另一个画布上: 'on another canvas',
  将选中文字添加到对话: 'Add the marked words to the conversation',
  '对话正在切换或归档，请稍后重试退出。':
    'A conversation is being changed or put away. Quit again in a moment.',
  移除引用: 'Remove',
  可以引用的内容: 'What can be named',
  没有匹配的内容: 'Nothing fits',
  '正在查找…': 'Looking…',
  画布节点: 'Card',
  编辑器: 'Editor',
  连接器: 'Connector',
  '可执行 API 工作流': 'Workflow',
  已添加到对话的回复批注: 'Notes on answers that go along',
  '{count}条注释': '{count} notes',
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
  '画布编辑已锁定；未应用画布操作。': 'The canvas is locked. Nothing has changed.',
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
};
