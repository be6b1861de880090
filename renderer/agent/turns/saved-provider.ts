// Whether what was chosen some time ago can still be asked.
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ChosenProvider } from './agent-transport.ts';

/** The sentence for the user; nothing where there is no problem, or nobody can say. */
export function savedProviderCatalogProblem(
  settings: unknown,
  { provider, model }: ChosenProvider,
): string | undefined {
  const providers = listOf(objectOf(settings).providers).filter(isObject);
  if (!model || providers.length === 0) return undefined;
  const found = providers.find(({ id, enabled }) => id === provider && enabled !== false);
  const models = [textOf(found?.model), ...listOf(found?.models).map(textOf)].filter(Boolean);
  const isMute = found?.kind === 'cli' && (found.available === false || models.length === 0);
  if (!found || isMute) {
    return `已保存的 Agent 服务（${provider}）当前不在可用目录中；请在模型菜单中选择可用服务后再发送。`;
  }
  if (models.length === 0 || models.includes(model)) return undefined;
  return `已保存的模型（${model}）当前不在可用目录中；请在模型菜单中重新选择后再发送。`;
}
