import type { MessageTable } from './message-table.ts';

/** What the agent keeps after an answer. */
export const AGENT_LEARNING_MESSAGES: MessageTable = {
  agent_memory_learned: ['已学习 {count} 条记忆', 'Remembered {count} things'],
  agent_memory_failed: ['整理记忆失败：{reason}', 'Nothing was remembered: {reason}'],
  agent_skill_candidate: [
    '发现可复用能力，沉淀为 Skill「{name}」？',
    'This way of working can be used again. Keep it as the skill “{name}”?',
  ],
  agent_skill_tells: [
    '以后 Agent 会按照「{name}」里的这些说明工作：',
    'From then on, agents will follow what “{name}” tells them:',
  ],
  agent_skill_installing: ['正在安装 Skill「{name}」…', 'Adding the skill “{name}”…'],
  agent_skill_installed: ['已沉淀 Skill「{name}」', 'The skill “{name}” is there'],
  agent_skill_failed: ['沉淀 Skill 失败：{reason}', 'No skill was made of it: {reason}'],
};
