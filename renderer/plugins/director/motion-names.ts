/** What the movements that come along are called. */
export const MOTIONS: Readonly<Record<string, string>> = {
  'motion-walk': '行走',
  'motion-run': '奔跑',
  'motion-wave': '挥手',
  'motion-nod': '点头',
  'motion-bow': '鞠躬',
  'motion-jump': '跳跃',
};
