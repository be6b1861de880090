/*
 * Offers a card that opens a sample project, as a list of one or none. A click has the backend
 * open the sample, reloads the catalog and then passes the id to onOpen; once the catalog lists
 * such a project, the card disappears.
 */
import { useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { SAMPLE_PROJECT_PREFIX } from '../../../config/contracts/sample-project.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useLanguage } from '../../i18n/language.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';
import { useProjectCatalog } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import type { LandingCard } from './landing-card.tsx';

/** The card of a project to look around in, until there is one. */
export function useSampleProject(workspace: Workspace, onOpen: (projectId: string) => void): LandingCard[] {
  const { projects } = useProjectCatalog(workspace);
  const language = useLanguage();
  const [isOpening, setOpening] = useState(false);
  const backend = getLocalBackend();
  // Recognised by the prefix of its id, so any one project with that prefix is enough.
  const isThere = projects.some(({ projectId }) => projectId.startsWith(SAMPLE_PROJECT_PREFIX));
  // Stands after the hooks, which React needs called in the same order on every render.
  if (!backend.offers('projectOpenSample') || isThere) return [];
  const open = async () => {
    setOpening(true);
    try {
      const { projectId } = await backend.projectOpenSample({ language });
      // Awaited before onOpen, so the reload is done by the time the project is opened.
      await workspace.catalog.load();
      onOpen(projectId);
    } catch (error) {
      showAlert(failureOf(error));
    } finally {
      // Also after a failure, so that the card can be clicked again.
      setOpening(false);
    }
  };
  return [
    {
      id: 'sample-project',
      title: '视频模型示例',
      description: '视频、画面、声音和网页，随意查看和改动。',
      coverUrl: './nimbra-playground-2/05.jpg',
      actionLabel: isOpening ? '正在打开…' : '打开示例',
      disabled: isOpening,
      onActivate: () => void open(),
    },
  ];
}
