// What became of the questions that a request has asked.
import type { ControllerQuestion } from '../controller/questions.ts';

export interface AnsweredQuestion {
  readonly question: string;
  readonly answer: string;
  readonly attachments?: readonly { readonly filename: string; readonly fileType: string }[];
}

export interface QuestionChain {
  readonly phase?: 'awaiting' | 'dismissed' | 'interrupted' | 'error' | 'answered';
  /** Why it ended without an answer. */
  readonly detail?: string;
  /** Not a question, but a wish for a word. */
  readonly interact?: { readonly content: string; readonly resolved?: boolean };
  readonly history?: readonly AnsweredQuestion[];
}

/** Several questions are answered in one text, one after the other. What was said in other words answers each. */
export function answeredChain(questions: readonly ControllerQuestion[], text: string): QuestionChain {
  let said = 0;
  const starts = questions.map(({ question }) => {
    const start = `\n${text}`.indexOf(`\n${question}: `, said);
    said = Math.max(said, start + 1);
    return start;
  });
  const isListed = questions.length > 1 && !starts.includes(-1);
  const history = questions.map(({ question }, at) => {
    const own = text.slice((starts[at] ?? 0) + question.length + 2, starts[at + 1]).trim();
    return { question, answer: isListed ? own : text };
  });
  return { phase: 'answered', history };
}
