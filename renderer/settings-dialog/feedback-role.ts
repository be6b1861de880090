const FAILURE = /失败|错误|无法|不支持|fail|error|unable|unsupported/i;

/** How the feedback line of a settings page speaks up. */
export function feedbackRole(message: string): 'alert' | 'status' {
  return FAILURE.test(message) ? 'alert' : 'status';
}
