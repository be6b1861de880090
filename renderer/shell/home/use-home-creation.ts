/*
 * Holds the draft of a new creation: words, files, model and skill, along with the busy state and
 * the last problem. Input comes from the page's own setters and from composer requests sent as
 * window events. Starting hands the draft to onStartCreation and empties words and files only once
 * that has succeeded, so a failure leaves them ready for another try.
 */
import { useCallback, useEffect, useState } from 'react';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { requireAttachable } from '../../agent/conversations/references/attachments.ts';
import { skillRequestText } from '../../agent/skills/skill-requests.ts';
import { readSkills } from '../../agent-chat/composer/composer-skill-rules.ts';
import type { OfferedModel } from '../../agent-chat/provider-choice.ts';
import { useChosenProvider } from '../../agent-chat/use-chosen-provider.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { COMPOSER_REQUEST_EVENT, type ComposerRequest } from '../../chat/composer-request.ts';
import { translateHere } from '../../i18n/translate.ts';
import type { CreationStart } from '../projects/begin-creation.ts';
import { projectCreateErrorMessage } from './home-texts.ts';

export type StartCreation = (start: CreationStart) => Promise<void>;
export type HomeCreation = ReturnType<typeof useHomeCreation>;

/**
 * An array in JSON keeps the two parts apart: ['a', 'b-c'] and ['a-b', 'c'] give different keys,
 * where joining them with a dash would not.
 */
const keyOf = ({ provider, model }: OfferedModel) => JSON.stringify([provider, model]);

/** What is being written on the first page. It stays there until its project stands. */
export function useHomeCreation(onStartCreation: StartCreation) {
  const [prompt, setPrompt] = useState('');
  const [files, setFiles] = useState<readonly File[]>([]);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<Said>('');
  const { offered, chosen, choose } = useChosenProvider();
  const [skills, setSkills] = useState<readonly { value: string; label: string }[]>([]);
  // Empty means that no skill is chosen, and the prompt is then sent as written.
  const [skillId, chooseSkill] = useState('');

  useEffect(() => {
    // Skills are an extra: if they can't be read, the list stays empty and no problem is shown.
    void readSkills(getLocalBackend())
      .then((known) => setSkills(known.map(({ name, title }) => ({ value: name, label: title }))))
      .catch(() => {});
  }, []);

  const addFiles = useCallback((added: readonly File[]) => {
    // Works from the list as it stands at the update, so two additions in quick succession are
    // both counted.
    setFiles((known) => {
      try {
        // Throws when the added files can't be taken. It stands before the return, so a batch goes
        // in whole or not at all.
        requireAttachable(added, known.length);
        setProblem('');
        return [...known, ...added];
      } catch (error) {
        setProblem(failureOf(error));
        // The same array is returned, so the files chosen earlier stay as they were.
        return known;
      }
    });
  }, []);

  useEffect(() => {
    const onRequest = (event: Event) => {
      const request = (event as CustomEvent<ComposerRequest>).detail;
      // Requests meant for another surface are left alone, and so are those that some listener has
      // already taken.
      if (request.target.surface !== 'home' || request.accepted) return;
      // Written onto the request object itself, where the sender and later listeners can see it.
      request.accepted = true;
      // Appended after an empty line, so that a request does not wipe out what was already
      // written; an empty part adds no blank lines.
      setPrompt((known) => [known, request.prompt].filter(Boolean).join('\n\n'));
      addFiles(request.attachmentFiles ?? []);
    };
    window.addEventListener(COMPOSER_REQUEST_EVENT, onRequest);
    return () => window.removeEventListener(COMPOSER_REQUEST_EVENT, onRequest);
  }, [addFiles]);

  return {
    prompt,
    setPrompt,
    files,
    addFiles,
    // Compares by identity, so of two files with the same name only the one handed in goes.
    removeFile: (file: File) => setFiles((known) => known.filter((each) => each !== file)),
    isBusy,
    problem,
    models: offered.map((each) => ({ value: keyOf(each), label: each.label })),
    chosen: chosen && keyOf(chosen),
    chooseModel(key: string) {
      // The key is looked up among the present offers; one that is no longer offered changes
      // nothing.
      const next = offered.find((each) => keyOf(each) === key);
      if (next) choose(next);
    },
    skills,
    skillId,
    chooseSkill,
    async startHomeCreation(): Promise<void> {
      // Files alone are enough to start, but blank words without files are not.
      if (isBusy || (prompt.trim() === '' && files.length === 0)) return;
      setBusy(true);
      setProblem('');
      // The label is looked up by id; with no skill, or one that is not in the list, the name is
      // built from an empty text.
      const skillName = translateHere(skills.find(({ value }) => value === skillId)?.label ?? '');
      try {
        await onStartCreation({
          prompt: skillId ? skillRequestText(skillId, { name: skillName, told: [], wish: prompt }) : prompt,
          files,
          ...(chosen && { agentProviderId: chosen.provider }),
        });
        // Reached only when the start went through; a rejection jumps past both resets.
        setPrompt('');
        setFiles([]);
      } catch (error) {
        console.error('[home] start creation failed', messageOf(error));
        setProblem(projectCreateErrorMessage(error));
      } finally {
        // Runs after success and failure alike, or the page would stay locked after the first
        // error.
        setBusy(false);
      }
    },
  };
}
