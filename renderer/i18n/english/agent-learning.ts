/** What the agent learns from answers, and the helpers that it has. */
export const AGENT_LEARNING_ENGLISH: Readonly<Record<string, string>> = {
  后台学习取消: 'Learning was stopped',
  后台学习结果写入: 'what was learned',
  沉淀: 'Keep as a skill',
  '沉淀为 Skill？': 'Keep as a skill?',
  整理记忆超时: 'Learning took too long',
  '记忆保存或读回超时：90 秒（阶段 persist）；未确认长期记忆已落盘':
    'Saving what was learned took too long, so it isn’t certain that it was saved',
  '读取已安装 Skill 超时，未继续自动沉淀':
    'The installed skills could not be read in time, so no skill was made',
  '沉淀 Skill 超时': 'Making the skill took too long',
  '无法读取已安装 Skill，未继续自动沉淀': 'The installed skills could not be read, so no skill was made',
  '已安装 Skill 目录返回不完整，未继续自动沉淀':
    'The list of installed skills is incomplete, so no skill was made',
  '无法确认 Skill 文件已保存': 'It isn’t certain that the files of the skill were saved',
  'Skill 安装未得到成功回执': 'It isn’t certain that the skill was installed',
  '技能安装或读回仍在进行，请完成后重试退出。':
    'A skill is still being installed. Quit again when it is done.',
  '项目记忆保存服务不可用，未确认学习完成': 'The memory of this project can’t be saved right now',
  项目记忆读回来源不匹配: 'The saved memory belongs to another project',
  保存本轮学习的项目记忆: 'Memory of the project saved',
  '项目记忆保存后读回不一致，未确认学习完成': 'The saved memory reads otherwise than it was written',
  '项目记忆保存冲突，请稍后重试': 'Others changed the project at the same time. Try again.',
  '子 Agent 仍在处理中，请完成或取消后重试退出。':
    'Helpers of the agent are still at work. Let them finish or stop them, then quit again.',
};
