// How the learning of a conversation is told.

export type MemoryOrganizingStatus =
  | { readonly phase: 'idle' | 'organizing' | 'empty' }
  | { readonly phase: 'learned'; readonly count: number }
  | { readonly phase: 'failed'; readonly message: string };

export interface MemoryNotice {
  readonly visible: boolean;
  readonly tone: 'loading' | 'success' | 'error' | 'muted';
  readonly label: string;
  readonly values: Readonly<Record<string, string | number>>;
  readonly role: 'status' | 'alert';
  readonly recoverable: boolean;
}

export function memoryOrganizingNotice(status: MemoryOrganizingStatus): MemoryNotice {
  const told = (
    tone: MemoryNotice['tone'],
    label: string,
    values: MemoryNotice['values'] = {},
  ): MemoryNotice => ({
    visible: label !== '',
    tone,
    label,
    values,
    role: 'status',
    recoverable: false,
  });
  switch (status.phase) {
    case 'organizing':
      return told('loading', '正在整理记忆…');
    case 'learned': {
      const isCount = Number.isInteger(status.count) && status.count > 0;
      return told('success', isCount ? '已学习 {count} 条记忆' : '', { count: status.count });
    }
    case 'failed':
      return {
        ...told('error', '记忆整理失败：{message}', { message: status.message }),
        role: 'alert',
        recoverable: true,
      };
    case 'empty':
      return told('muted', '没有可整理的记忆内容');
    default:
      return told('success', '');
  }
}
