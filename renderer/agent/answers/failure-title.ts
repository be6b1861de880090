// What a failed or stopped request is called above its reason.

const EXACT: Readonly<Record<string, string>> = {
  WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED: '操作尚未获得授权',
  WORKSPACE_FULL_ACCESS_REQUIRED: '操作尚未获得授权',
  VERIFIED_BLOCKED_OUTCOME: '任务未完成',
  AGENT_MEDIA_ORDER_OPEN: '生成结果待核对',
  AGENT_MEDIA_DELIVERY_UNVERIFIED: '结果核验未通过',
};
/** The first one that fits: a cancelled request is cancelled whatever else its code says. */
const BY_WORDS: readonly (readonly [words: RegExp, title: string])[] = [
  [/CANCEL|DECLINED/, '用户停止了本次请求'],
  [/^AGENT_PROVIDER_CREDENTIAL_REJECTED$/, '服务商拒绝了本次访问'],
  // An authority is who keeps something, such as the project.
  [/CREDENTIAL|AUTH(?!ORITY)/, '模型凭据不可用'],
  [/SEND_FAILED/, '模型请求未能完成'],
  [/PROVIDER|CONNECTION|OUTCOME/, '模型服务连接异常'],
  [/VERIFICATION/, '结果核验未通过'],
  [/MEDIA_MODEL|MEDIA_ROUTE/, '生成模型尚未配置'],
  [/TOOL|METHOD|PARAM/, '工具调用校验失败'],
  [/LOOP/, '重复执行保护已触发'],
];

export function failureTitle(code: string): string {
  if (Object.hasOwn(EXACT, code)) return EXACT[code]!;
  return BY_WORDS.find(([words]) => words.test(code))?.[1] ?? 'Agent 执行未完成';
}
