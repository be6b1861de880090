/** The conversation with the agent beside the canvas. */
export const AGENT_CHAT_ENGLISH: Readonly<Record<string, string>> = {
  聊天: 'Chat',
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
  正在编辑画布节点: 'Editing cards on the canvas',
  编辑了画布节点: 'Edited cards on the canvas',
  正在查看画布: 'Looking at the canvas',
  查看了画布: 'Looked at the canvas',
  正在执行: 'At work',
  已执行: 'Done',
};
