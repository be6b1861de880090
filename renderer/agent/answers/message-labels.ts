// What the parts of a conversation and the stages of a request are called.

export const MESSAGE_KIND_LABELS: Readonly<Record<string, string>> = {
  'production-plan': '执行计划',
  todo: '工作项',
  tool: '工具记录',
  thinking: '处理中',
  question: '需要回答',
  approval: '等待确认',
  media: '媒体结果',
  failure: '执行未完成',
  retry: '局部重试',
  verification: '结果核验',
  'unknown-outcome': '连接中断',
  'child-agent': '协作阶段',
  message: 'Agent',
};

export const MESSAGE_STATUS_LABELS: Readonly<Record<string, string>> = {
  running: '进行中',
  pending: '待处理',
  blocked: '已暂停',
  completed: '已完成',
  succeeded: '已完成',
  failed: '未完成',
  cancelled: '已取消',
  'waiting-question': '等待回答',
  'waiting-approval': '等待确认',
  'outcome-unknown': '等待你的决定',
};
