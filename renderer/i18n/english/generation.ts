/** Texts about pictures, films, sounds and 3D models that are being made. */
export const GENERATION_ENGLISH: Readonly<Record<string, string>> = {
  'Agent 回复并调用工具': 'The agent answers and calls a tool',
  检查模型与准备输入: 'Checking the model and its inputs',
  整理模型提示词: 'Writing the prompt',
  模型生成中: 'The model is working',
  '已提交，等待执行': 'Sent, waiting to begin',
  等待队列: 'Waiting in the queue',
  正在生成: 'Generating',
  '状态连接中断，任务已保留': 'Lost sight of the task, it goes on',
  '正在取消，等待运行结束': 'Cancelling, waiting for it to end',
  正在写回画布: 'Writing to the canvas',
  结果待确认: 'Outcome still to be confirmed',
};
