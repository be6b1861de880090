/*
 * Finds the items for the list above the field. The prefix decides what is fetched, "@" the
 * service's candidates and anything else the installed skills, while the query merely filters what
 * has been fetched. Typing on therefore narrows the list without another request.
 */
import { useEffect, useMemo, useState } from 'react';
import type { AgentService } from '../../agent/agentService.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { MentionTrigger } from './composer-mentions.ts';
import { isWritten, type MentionItem, type SkillItem } from './composer-menu.tsx';
import { readSkills } from './composer-skill-rules.ts';

/**
 * Applied after filtering, so a match beyond the sixtieth appears once a longer query leaves fewer
 * before it.
 */
const MAX_SHOWN = 60;
/** They count only where a message begins. */
const COMMANDS: readonly SkillItem[] = [
  { kind: 'command', id: '/goal', label: '目标任务', description: '一轮接一轮地完成，直到达成目标' },
];

const installedSkills = async (): Promise<SkillItem[]> =>
  (await readSkills(getLocalBackend())).map(({ name, title, summary }) => ({
    kind: 'skill',
    id: name,
    label: title,
    description: summary,
  }));

/**
 * The id is searched only for items that are written out as text.
 */
const textsOf = (item: MentionItem): string =>
  `${item.label} ${isWritten(item) ? item.id : ''} ${item.description ?? ''}`.toLowerCase();

/** What fits the words after "@", "/" or "$". Nothing while it is being looked for. */
export function useComposerMenu(
  service: AgentService,
  trigger: MentionTrigger | undefined,
): readonly MentionItem[] | undefined {
  const [found, setFound] = useState<{ prefix: string; items: readonly MentionItem[] }>();
  const prefix = trigger?.prefix;
  useEffect(() => {
    if (!prefix) {
      setFound(undefined);
      return undefined;
    }
    // An answer that arrives after the prefix changed or the component went is ignored.
    let isCurrent = true;
    const looked: Promise<readonly MentionItem[]> = prefix === '@' ? service.candidates() : installedSkills();
    // A failed lookup counts as an empty list, so a waiting Enter isn't held up by it.
    looked.catch(() => []).then((items) => isCurrent && setFound({ prefix, items }));
    return () => {
      isCurrent = false;
    };
  }, [prefix, service]);
  const query = trigger?.query.toLowerCase() ?? '';
  const hasCommands = prefix === '/' && trigger?.atStart === true;
  return useMemo(() => {
    const offered = found && [...(hasCommands ? COMMANDS : []), ...found.items];
    return offered?.filter((item) => textsOf(item).includes(query)).slice(0, MAX_SHOWN);
  }, [found, query, hasCommands]);
}
