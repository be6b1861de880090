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

/** Several questions are answered in one text, a line for each. */
export function answeredChain(questions: readonly ControllerQuestion[], text: string): QuestionChain {
  const lines = text.split('\n');
  const history = questions.map(({ question }) => {
    const own = lines.find((line) => line.startsWith(`${question}: `));
    return { question, answer: own && questions.length > 1 ? own.slice(question.length + 2) : text };
  });
  return { phase: 'answered', history };
}
