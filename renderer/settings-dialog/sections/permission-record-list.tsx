/*
 * Shows the permission records of agents when the user asks for them. The records live in one
 * state value, where null means closed; loading fills it and the button for folding sets it back
 * to null. Reading goes through a shared attempt helper that supplies the busy flag and the
 * problem text. The list below only displays what was read, one expandable entry for each event.
 */
import { useEffect, useRef, useState } from 'react';
import type {
  PermissionRecord,
  PermissionRecords,
} from '../../../config/contracts/agents/permission-records.ts';
import { readPermissionRecords } from '../../backend/workspace-files.ts';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { minuteText } from '../../i18n/times.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { SettingsRow } from '../widgets.tsx';

/**
 * Names for the kinds of event. A kind without an entry here is shown by its raw name.
 */
const KINDS: Readonly<Record<string, string>> = {
  'policy-observed': '规则已生效',
  'policy-change-requested': '请求更改规则',
  'preflight-denied': '检查时拒绝',
  'user-decision': '用户的决定',
  'dispatch-denied': '已拒绝执行',
  'dispatch-authorized': '已允许执行',
  'dispatch-result': '执行结果',
};
/**
 * In bytes, 1024 × 1024 = 1048576.
 */
const MEGABYTE = 1024 ** 2;

/** What agents were allowed to do with files and commands, and what they were refused. */
export function PermissionRecordList() {
  const t = useTranslate();
  // An empty list of events is not null: it opens and says that there are none.
  const [records, setRecords] = useState<PermissionRecords | null>(null);
  const { isBusy, problem, attempt } = useAttempt();
  // The state is set only once the read has succeeded, so a failed refresh leaves the earlier
  // records in view.
  const load = () => attempt(async () => setRecords(await readPermissionRecords()));
  return (
    <>
      <SettingsRow label="权限记录" description="Agent 对文件和命令的请求，以及是否允许。">
        {records && (
          <Button size="s" look="quiet" onClick={() => setRecords(null)}>
            {t('收起记录')}
          </Button>
        )}
        <Button
          size="s"
          busy={isBusy}
          actionId="settings-general-permission-records"
          onClick={() => void load()}
        >
          {t(records ? '刷新权限记录' : '查看权限记录')}
        </Button>
      </SettingsRow>
      {problem && (
        <p className="settings-feedback" role="alert">
          {t(problem)}
        </p>
      )}
      {records && <Records {...records} />}
    </>
  );
}

function Records({ retentionDays: days, maxBytes, directory, events }: PermissionRecords) {
  const t = useTranslate();
  // Rounds down to whole megabytes: 10485760 bytes give 10, and anything below one megabyte gives
  // 0.
  const size = Math.floor(maxBytes / MEGABYTE);
  const list = useRef<HTMLDivElement>(null);
  // They open at the end of the page, below what is seen of it.
  useEffect(() => {
    // 'nearest' moves the page only as far as needed. The effect runs once for each opening; a
    // refresh keeps this component mounted and so does not scroll again.
    list.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  // The 30 in the text is a fixed word of the message. No limit is applied here: each event
  // received is drawn.
  return (
    <div ref={list} className="settings-block permission-records">
      <p className="settings-hint">
        {t('最多保留 {days} 天或 {size} MB，显示最近 30 项。', { days, size })} <code>{directory}</code>
      </p>
      {events.length === 0 ? (
        <p>{t('暂无权限记录')}</p>
      ) : (
        events.map((event) => <RecordItem key={event.id} event={event} />)
      )}
    </div>
  );
}

function RecordItem({ event }: { event: PermissionRecord }) {
  const t = useTranslate();
  const language = useLanguage();
  const { at, kind, method } = event;
  // An event without a method has just the time and the kind, with no separator left at the end.
  const facts = [minuteText(at, language), t(KINDS[kind] ?? kind), method].filter(Boolean);
  // The summary shows a few facts; opening it gives the whole event as indented JSON, including
  // fields that have no label here.
  return (
    <details>
      <summary>{facts.join(' · ')}</summary>
      <pre>{JSON.stringify(event, null, 2)}</pre>
    </details>
  );
}
