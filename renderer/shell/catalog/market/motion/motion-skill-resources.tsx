/*
 * Lists the style cards of the installed motion skills, with search, a skill filter and a dialog
 * for the opened card. Cards are loaded once for all skills, while each card reads its own scene
 * through useCardScene, both in the grid and in the dialog. In the dialog, changes from the scene
 * editor replace the loaded scene in the preview and go on to the creation form. Requests leave
 * either through that form or through useDraft, which serves the subtitle and paper-cut buttons;
 * both finish by calling onDone.
 */
import { useEffect, useState } from 'react';
import {
  type MotionParameterFile,
  readMotionParameterFile,
} from '../../../../../config/contracts/drawing/motion-parameter-file.ts';
import type { DrawingScene } from '../../../../../config/contracts/drawingAnimation.ts';
import { normalizeDrawingScene } from '../../../../../config/contracts/drawingAnimation.ts';
import { failure, failureOf } from '../../../../../config/contracts/failure.ts';
import type { Said } from '../../../../../config/contracts/messages/said.ts';
import {
  PAPER_CUT_REQUEST,
  SUBTITLE_ONLY_SKILL_PROMPT,
} from '../../../../agent/skills/motion-agent-handoff.ts';
import {
  isMotionSkill,
  loadMotionSkillResources,
  MOTION_SKILLS,
  type MotionStyleCard,
  readSkillFile,
  sendSkillRequestToAgent,
} from '../../../../agent/skills/motion-styles.ts';
import { presentSkill } from '../../../../agent/skills/skill-presentation.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { CatalogSearchField } from '../../../../ui/controls/catalog.tsx';
import { EmptyState } from '../../../../ui/controls/empty-state.tsx';
import { SegmentedChoice } from '../../../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../../../ui/controls/select.tsx';
import { Dialog } from '../../../../ui/surfaces/dialog.tsx';
import { MotionCreationForm, type MotionCreationMode, type MotionTarget } from './motion-creation-form.tsx';
import { MotionResourcePreviewCanvas } from './motion-preview-canvas.tsx';
import { MotionSceneEditor } from './motion-scene-editor.tsx';

type ShownCard = MotionStyleCard & { skill: string; key: string };

const NARRATION_SKILL = 'fabrio-narration-motion';
/**
 * Only images below ./skill-previews/ are let through. Folder names may not contain dots, so
 * './skill-previews/paper/fox.webp' matches but './skill-previews/../fox.webp' and a full web
 * address do not.
 */
const ILLUSTRATION = /^\.\/skill-previews\/(?:[\w-]+\/)*[\w.-]+\.(?:png|jpe?g|webp)$/i;

/**
 * The skill name is part of the key, because two skills may use the same card id and would
 * otherwise collide as React keys.
 */
export const motionResourceCardKey = (skill: string, card: MotionStyleCard): ShownCard => ({
  ...card,
  skill,
  key: `${skill}:${card.id}`,
});

export interface MotionResourceScene {
  scene: DrawingScene;
  /** What may be changed of it. */
  file?: MotionParameterFile;
}

/** Nothing for a card that has none. */
export async function loadMotionResourceScene(
  skill: string,
  { scenePath, editablePath }: MotionStyleCard,
): Promise<MotionResourceScene | undefined> {
  // A ready scene wins over an editable one. It comes back without file, so the dialog shows no
  // editor for it.
  if (scenePath) return { scene: normalizeDrawingScene(JSON.parse(await readSkillFile(skill, scenePath))) };
  if (!editablePath) return undefined;
  // The scene is taken out of the parameter file, and the file is kept beside it because it tells
  // which layers may be edited.
  const file = readMotionParameterFile(JSON.parse(await readSkillFile(skill, editablePath)));
  return { scene: file.scene, file };
}

/** The styles of the installed motion skills: to watch, to change and to hand to the agent. */
export function MotionSkillResources({ target, onDone }: { target: MotionTarget; onDone(): void }) {
  const t = useTranslate();
  // Null means still loading, an empty array means loaded with nothing found; the empty state
  // picks its words by this.
  const [cards, setCards] = useState<readonly ShownCard[] | null>(null);
  const [problem, setProblem] = useState<Said>('');
  // An empty string stands for all skills, matching the first option of the select.
  const [skill, setSkill] = useState('');
  const [search, setSearch] = useState('');
  const [opened, setOpened] = useState<ShownCard | null>(null);
  useEffect(() => {
    // Set by the cleanup, so an answer that arrives after unmounting or after a change of t no
    // longer touches the state.
    let isOver = false;
    const load = async () => {
      const answer = (await getLocalBackend().skillCatalog()) as
        | { skills: { name: string; isForeign?: true }[] }
        | undefined;
      // One that came with somebody's projects tells agents nothing until its user switches it on.
      const installed = (answer?.skills ?? []).filter(
        ({ name, isForeign }) => isMotionSkill(name) && !isForeign,
      );
      // allSettled rather than all: one skill that can't be read must not take the cards of the
      // others with it.
      const found = await Promise.allSettled(
        installed.map(async ({ name }) =>
          (await loadMotionSkillResources(name)).map((card) => motionResourceCardKey(name, card)),
        ),
      );
      if (isOver) return;
      setCards(found.flatMap((each) => (each.status === 'fulfilled' ? each.value : [])));
      // Results keep the order of installed, so the same index finds the skill that belongs to a
      // rejection.
      const unread = installed.filter((_, index) => found[index]!.status === 'rejected');
      const names = unread.map(({ name }) => t(presentSkill(name).title)).join(' · ');
      // The readable cards stay on show; the message names just the skills that failed, joined
      // into one line.
      if (names) setProblem(failure('motion_skill_unreadable', { names }));
    };
    load().catch((error) => {
      if (isOver) return;
      // Leaves the loading state; with cards still null the page would go on saying that it is
      // reading.
      setCards([]);
      setProblem(failureOf(error));
    });
    return () => {
      isOver = true;
    };
  }, [t]);
  // A blank search becomes an empty string, which every text includes, so it filters nothing out.
  const wanted = search.trim().toLowerCase();
  const shown = (cards ?? []).filter(
    (card) =>
      (!skill || card.skill === skill) && `${card.title} ${card.category}`.toLowerCase().includes(wanted),
  );
  return (
    <>
      <div className="catalog-tools">
        <CatalogSearchField value={search} placeholder="搜索动效风格" onChange={setSearch} />
        <SettingsSelect
          label="动效 Skill"
          value={skill}
          options={[
            { value: '', label: '全部' },
            ...MOTION_SKILLS.filter(({ name }) => cards?.some((card) => card.skill === name)).map(
              ({ name, label }) => ({ value: name, label }),
            ),
          ]}
          onChange={setSkill}
        />
      </div>
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
      {shown.length === 0 && (
        <EmptyState
          tone={cards ? 'default' : 'loading'}
          title={cards ? '没有动效风格' : '正在读取动效风格…'}
          description={cards ? '从市场安装或导入动效 Skill 后，它的风格会显示在这里。' : undefined}
        />
      )}
      <div className="catalog-grid-plain">
        {shown.map((card) => (
          <article key={card.key} className="catalog-card" data-motion-card={card.key}>
            <CardPreview card={card} />
            <h2 dir="auto">{t(card.title)}</h2>
            <p>{t(card.category)}</p>
            <footer>
              <Button size="s" actionId="motion.open" onClick={() => setOpened(card)}>
                {t('使用这个风格')}
              </Button>
            </footer>
          </article>
        ))}
      </div>
      <Dialog open={opened !== null} title={opened?.title ?? ''} size="m" onClose={() => setOpened(null)}>
        {opened && <CardDetails key={opened.key} card={opened} target={target} onDone={onDone} />}
      </Dialog>
    </>
  );
}

/**
 * Loads the scene of one card and reports a failure beside it. The card is taken apart into its
 * strings, so the effect runs again only when one of them changes and not whenever a new card
 * object with the same content is passed.
 */
function useCardScene({ skill, scenePath, editablePath, id }: ShownCard) {
  const [loaded, setLoaded] = useState<MotionResourceScene>();
  const [problem, setProblem] = useState<Said>('');
  useEffect(() => {
    let isOver = false;
    // The loader reads only the two paths; title and category are blank fillers that complete the
    // card type.
    loadMotionResourceScene(skill, { id, title: '', category: '', scenePath, editablePath }).then(
      (found) => !isOver && setLoaded(found),
      (error) => !isOver && setProblem(failureOf(error)),
    );
    // A scene that arrives after the card has changed or gone is dropped.
    return () => {
      isOver = true;
    };
  }, [skill, id, scenePath, editablePath]);
  return { loaded, problem };
}

/** It plays while the pointer is on it. */
function CardPreview({ card }: { card: ShownCard }) {
  // The problem is left aside here: without a scene the cover falls back to the catalogue image,
  // if there is one, and the dialog is where the message appears.
  const { loaded } = useCardScene(card);
  const [isPlaying, setPlaying] = useState(false);
  return (
    <div
      className="catalog-cover"
      onPointerEnter={() => setPlaying(true)}
      onPointerLeave={() => setPlaying(false)}
    >
      {loaded ? (
        <MotionResourcePreviewCanvas scene={loaded.scene} playing={isPlaying} />
      ) : (
        card.catalogImage && <img src={card.catalogImage} alt="" loading="lazy" />
      )}
    </div>
  );
}

const MODES: readonly { value: MotionCreationMode; label: string }[] = [
  { value: 'animation', label: '动画' },
  { value: 'drawing', label: '静态画稿' },
];

function CardDetails({ card, target, onDone }: { card: ShownCard; target: MotionTarget; onDone(): void }) {
  const t = useTranslate();
  const { loaded, problem } = useCardScene(card);
  // Undefined until the first edit. The form receives this value rather than the loaded scene, so
  // an untouched style is sent without an edited scene. The dialog keys this component by card,
  // which means edits to one style don't carry over to another.
  const [edited, setEdited] = useState<DrawingScene>();
  const [mode, setMode] = useState<MotionCreationMode>('animation');
  // Edits win over what was loaded. As a loaded file always comes with a scene, this is defined
  // wherever the editor is rendered.
  const scene = edited ?? loaded?.scene;
  return (
    <div className="catalog-form">
      {scene && <MotionResourcePreviewCanvas scene={scene} playing />}
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
      {loaded?.file && <MotionSceneEditor file={loaded.file} scene={scene!} onChange={setEdited} />}
      {card.illustrations && (
        <MotionIllustrationReferences skill={card.skill} card={card} target={target} onDraft={onDone} />
      )}
      <SegmentedChoice
        label="要做什么"
        value={mode}
        items={MODES}
        actionId="motion.mode"
        onChange={setMode}
      />
      <MotionCreationForm
        card={card}
        mode={mode}
        target={target}
        scene={edited}
        actions={card.skill === NARRATION_SKILL && <SubtitlesOnly target={target} onDraft={onDone} />}
        onStarted={onDone}
      />
    </div>
  );
}

/** Puts a request into the conversation for the user to finish, and says what hinders it. */
function useDraft({ prepareDrawingNode: _, ...node }: MotionTarget, onDraft: () => void) {
  // Each user of the hook has its own problem, shown next to the button that caused it.
  const [problem, setProblem] = useState<Said>('');
  const t = useTranslate();
  // Sends the skill, a wish in the user's language and one fixed instruction to the target node.
  // The fourth argument is always false here, unlike in the creation form. onDraft runs only after
  // a successful send; a rejection becomes the problem and leaves the dialog as it was.
  const draft = (skill: string, wish: string, told: string) =>
    sendSkillRequestToAgent(
      skill,
      { name: t(presentSkill(skill).title), told: [told], wish: t(wish) },
      node,
      false,
    ).then(onDraft, (error) => setProblem(failureOf(error)));
  return { problem, draft };
}

/** For a narration that needs no motion. */
function SubtitlesOnly({ target, onDraft }: { target: MotionTarget; onDraft(): void }) {
  const t = useTranslate();
  // No scene, edit or typed wish goes along, only the fixed subtitle prompt.
  const { problem, draft } = useDraft(target, onDraft);
  return (
    <>
      <Button
        actionId="motion.subtitles-only"
        onClick={() => void draft(NARRATION_SKILL, '只做字幕', SUBTITLE_ONLY_SKILL_PROMPT)}
      >
        {t('只做字幕')}
      </Button>
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
    </>
  );
}

export interface MotionIllustrationReferencesProps {
  skill: string;
  card: MotionStyleCard;
  /**
   * Leaves out the button that starts a paper-cut request and shows the pictures alone.
   */
  previewOnly?: boolean;
  target: MotionTarget;
  onDraft(): void;
}

export function MotionIllustrationReferences(props: MotionIllustrationReferencesProps) {
  const { skill, card, previewOnly = false, target, onDraft } = props;
  const t = useTranslate();
  // Called even for previewOnly, since hooks must run in the same order on each render; nothing is
  // sent until draft is called.
  const { problem, draft } = useDraft(target, onDraft);
  return (
    <section className="catalog-section" aria-label={`${card.title}${t('画风参考')}`}>
      <h2>{t('画风参考')}</h2>
      <div className="catalog-grid-plain">
        {card.illustrations
          ?.filter(({ src }) => ILLUSTRATION.test(src))
          .map(({ src, label }) => (
            <figure key={src} className="catalog-card">
              <img src={src} alt={label} loading="lazy" />
              <figcaption>{label}</figcaption>
            </figure>
          ))}
      </div>
      {!previewOnly && (
        <Button onClick={() => void draft(skill, '制作剪纸动画', PAPER_CUT_REQUEST)}>
          {t('制作剪纸动画')}
        </Button>
      )}
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
    </section>
  );
}
