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
  '请选择有效的图片画幅比例。': 'Choose a valid format for the picture.',
  '模型配置文件无效，原参数已保留；修复文件后会自动同步':
    'The model’s configuration file is damaged. Your settings are kept until it is mended.',
  当前生成方式尚未接入执行模板: 'This way of generating can’t be run yet',
  已保存的生成方式暂不可用: 'The saved way of generating is not there at the moment',
  该模型已停用: 'This model is switched off',
  模型或依赖文件尚未完整索引: 'Files of this model have not all been found yet',
  '模型设置已更新，本节点仍保留旧选择': 'The model has new settings; this node still has its old ones',
  权重身份尚未核验: 'The model files are not checked yet',
  '请先选择与此编辑动作对应的模型方式。': 'First choose a way of this model that fits the edit.',
  '当前生成方式与操作不匹配。': 'This way of generating does not fit what you asked for.',
  '请先明确这个模型要采用哪种编辑方式，原选择已保留。':
    'First choose how this model is to edit. Your choice is kept.',
  '请选择有效的选区运动方式。': 'Choose how the selection moves.',
  '模型配置文件无效，请修复后再生成；原文件和节点参数已保留。':
    'The model’s configuration file is damaged. Mend it, then generate. Nothing was changed.',
  '这个模型尚未准备好。': 'This model is not ready yet.',
  '本次任务已取消，尚未开始生成。': 'Cancelled before it began.',
};
