// Somebody presses a button: what it runs or starts, and somebody else may have written, he reads first.
import { type Failure, type FailureValues, finding } from '../../../config/contracts/failure.ts';
import { isText, textOf } from '../../../config/contracts/json-values.ts';
import { typedTexts } from '../../ui/controls/typed-texts.ts';
import { confirmAction } from '../../ui/notices/alerts.ts';

const TO_RUN = { title: '运行这段内容？', confirmLabel: '运行' };

/** The refusals that he can answer. */
const QUESTIONS: Readonly<Record<string, { text: string; title: string; confirmLabel: string }>> = {
  cloud_workflow_unread: {
    text: 'cloud_workflow_to_read',
    title: '使用这个工作流？',
    confirmLabel: '生成',
  },
  cloud_card_unread: { text: 'cloud_card_to_read', title: '按手机上的设置生成？', confirmLabel: '生成' },
  comfy_code_unread: { text: 'comfy_code_to_read', ...TO_RUN },
  comfy_nodes_unread: { text: 'comfy_nodes_to_read', ...TO_RUN },
  model_program_unread: { text: 'model_program_to_read', ...TO_RUN },
};

/** He has said no, or nobody was there. */
export const isUnread = ({ code }: Failure): boolean => Object.hasOwn(QUESTIONS, code);

/** Of a whole workflow. Once its user has agreed, its other cards may run. */
const OF_WORKFLOW: readonly unknown[] = ['comfy_nodes_unread', 'cloud_workflow_unread', 'cloud_card_unread'];
let reading: Promise<void> | undefined;

/** What he has read since the page was loaded, by its question and its digest. */
const agreed = new Set<string>();
/** What he is reading. Several cards may have the same to run. */
const open = new Map<string, Promise<boolean>>();

function asked(question: string, ask: () => Promise<boolean>): Promise<boolean> {
  const answer = open.get(question) ?? ask().finally(() => open.delete(question));
  open.set(question, answer);
  return answer;
}

type Answered = { ok: true } | { ok: false; code?: string; values?: FailureValues };

/** `send` gets the digests of what he has read. */
export async function readFirst<Answer extends Answered>(
  send: (readCode: readonly string[]) => Promise<Answer>,
): Promise<Answer> {
  const readCode: string[] = [];
  let end: (() => void) | undefined;
  try {
    for (;;) {
      const answer = await send(readCode);
      const question = answer.ok ? undefined : QUESTIONS[answer.code ?? ''];
      if (answer.ok || question === undefined) return answer;
      if (OF_WORKFLOW.includes(answer.code) && !end) {
        if (reading) {
          await reading;
          continue;
        }
        ({ promise: reading, resolve: end } = Promise.withResolvers<void>());
      }
      const { code, digest: named, given, source, ...names } = answer.values ?? {};
      const [quoted, digest] = [textOf(code), textOf(named)];
      // Whoever has written code himself needn't read it. An address, or a name, he may have typed for something else.
      const key = `${question.text} ${digest}`;
      const text = finding(question.text, names);
      const ask = () => confirmAction({ ...question, text, quoted, comesLate: true });
      const isTyped = isText(given) && typedTexts.has(given);
      if (!(agreed.has(key) || isTyped || (await asked(key, ask)))) return answer;
      agreed.add(key);
      if (isText(given)) typedTexts.noteRead(given);
      readCode.push(digest);
      // Whoever has read what one card does trusts where it came from.
      if (isText(source) && !isTyped) readCode.push(source);
    }
  } finally {
    if (end) reading = undefined;
    end?.();
  }
}
