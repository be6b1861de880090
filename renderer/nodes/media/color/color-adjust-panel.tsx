/*
 * Shows a dialog for grading whose values belong to the parent: each edit leaves through
 * `onChange` as a whole settings object and comes back as props. The stored settings are completed
 * with defaults at each render, and this completed form feeds the preview, the controls and the
 * final apply. Importing a `.cube` file runs beside that in a hook with its own busy and problem
 * state. While it runs, the look menu, the sliders, reset and apply are locked, but the dialog can
 * still be closed.
 */
import { FileUp, X } from 'lucide-react';
import { type ChangeEvent, useEffect, useRef, useState } from 'react';
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { MediaEditorDialog } from '../../../ui/surfaces/media-editor-dialog.tsx';
import { ColorComparisonPreview } from './color-comparison-preview.tsx';
import {
  BUILT_IN_LOOKS,
  COLOR_SLIDER_GROUPS,
  type ColorMediaKind,
  effectiveColorSettings,
  isLookMissing,
  shownLook,
  withColorChange,
  withImportedLut,
  withLook,
  withoutColors,
} from './color-settings.ts';
import { importLutFile } from './import-lut-file.ts';
import './color-adjust-panel.css';

export interface ColorAdjustPanelProps {
  kind: ColorMediaKind;
  /**
   * As stored, so fields may be missing; the panel fills them in for itself and does not report
   * that as a change.
   */
  settings: JsonObject;
  assetId: string;
  mediaUrl: string | undefined;
  mediaName?: string;
  disabled?: boolean;
  unavailableReason?: string;
  /**
   * Gets the complete new settings, never just the field that moved.
   */
  onChange: (settings: JsonObject) => void;
  onClose: () => void;
  /**
   * Gets the completed settings, defaults included, even if nothing was edited.
   */
  onApply: (settings: JsonObject) => void;
}

const NO_LOOK = { value: '', label: '无' };

/** Grades a picture or film beside what it was. */
export function ColorAdjustPanel(props: ColorAdjustPanelProps) {
  const { kind, assetId, mediaUrl, mediaName, disabled = false, unavailableReason } = props;
  const { onChange, onClose, onApply } = props;
  const t = useTranslate();
  const { projectId } = useCanvasCards().editing;
  // Edits of looks and sliders start from this form, so the first one stores the defaults as well.
  // Moving exposure to 5 on an untouched picture also stores the warm look at strength 100.
  const settings = effectiveColorSettings(kind, props.settings);
  // `newest` is declared further down, which works because this callback runs only after an import
  // has been awaited, long after the render has passed that line.
  const lut = useLutImport(projectId, assetId, (imported) =>
    onChange(withImportedLut(newest.current, imported)),
  );
  // An import takes a moment, in which sliders move.
  const newest = useRef(props.settings);
  // Set at each render, so that a callback made in an earlier render still merges the table into
  // the settings of now and undoes no change made meanwhile.
  newest.current = props.settings;

  const look = shownLook(settings);
  const isMissing = isLookMissing(settings);
  // An imported look such as `Look.cube` is not in this list; the menu then gets it as an extra
  // option, so that its value has an entry to show.
  const looks = [NO_LOOK, ...BUILT_IN_LOOKS];
  const isOff = disabled || lut.isImporting;
  const action = `canvas.${kind}-tool.color-adjust`;
  // A failed import speaks first; the hint about a missing table shows only when there is no such
  // problem.
  const problem = lut.problem ?? (isMissing ? '此 LUT 只保留了文件名，请重新导入原 .cube 文件。' : undefined);
  return (
    <MediaEditorDialog
      className="is-color-adjust"
      owner={kind}
      label="调色"
      actionUiId={`${action}.panel`}
      onOutside={onClose}
    >
      <header>
        <h2>
          {t('调色')}
          {mediaName && ` — ${mediaName}`}
        </h2>
        <IconButton icon={X} label="关闭调色" onClick={onClose} />
      </header>
      <div className="color-adjust-body">
        <ColorComparisonPreview
          kind={kind}
          projectId={projectId}
          assetId={assetId}
          mediaUrl={mediaUrl}
          settings={settings}
          unavailableReason={unavailableReason}
        />
        <div className="color-adjust-settings">
          <section aria-label="LUT">
            <h3>LUT</h3>
            <div className="color-adjust-look">
              <SettingsSelect
                label="LUT"
                value={look}
                options={
                  looks.some(({ value }) => value === look) ? looks : [...looks, { value: look, label: look }]
                }
                disabled={isOff}
                actionUiId={`${action}.look`}
                onChange={(next) => onChange(withLook(settings, next))}
              />
              <LutFileButton actionId={`${action}.import`} disabled={isOff} {...lut} />
            </div>
            {problem && (
              <p className="color-adjust-problem" role="alert">
                {t(problem)}
              </p>
            )}
            <CanvasParameterSlider
              label="强度"
              inline
              editableValue
              value={isFiniteNumber(settings.lutIntensity) ? settings.lutIntensity : 100}
              min={0}
              max={100}
              disabled={isOff || look === ''}
              onChange={(lutIntensity) => onChange(withColorChange(settings, { lutIntensity }))}
            />
          </section>
          {COLOR_SLIDER_GROUPS.map(({ label, sliders }) => (
            <section key={label} aria-label={t(label)}>
              <h3>{t(label)}</h3>
              {sliders.map((slider) => (
                <CanvasParameterSlider
                  key={slider.key}
                  label={slider.label}
                  inline
                  editableValue
                  value={isFiniteNumber(settings[slider.key]) ? (settings[slider.key] as number) : 0}
                  min={slider.min}
                  max={slider.max}
                  disabled={isOff}
                  onChange={(value) => onChange(withColorChange(settings, { [slider.key]: value }))}
                />
              ))}
            </section>
          ))}
        </div>
      </div>
      <footer>
        <Button
          look="quiet"
          disabled={isOff}
          onClick={() => {
            // A change of settings doesn't clear the problem of an import, so reset has to do it
            // separately.
            lut.forgetProblem();
            onChange(withoutColors(props.settings));
          }}
        >
          {t('重置')}
        </Button>
        <span className="color-adjust-space">
          {unavailableReason && <span role="status">{t(unavailableReason)}</span>}
        </span>
        <Button onClick={onClose}>{t('取消')}</Button>
        <Button
          look="primary"
          disabled={isOff || isMissing}
          actionId={`${action}.apply`}
          onClick={() => onApply(settings)}
        >
          {t('应用')}
        </Button>
      </footer>
    </MediaEditorDialog>
  );
}

interface LutImport {
  isImporting: boolean;
  problem: Failure | undefined;
  /**
   * Returns nothing to wait for: a failure is caught inside and shows up as `problem`.
   */
  importFile: (file: File) => void;
  forgetProblem: () => void;
}

/** Another medium, or the end of the panel, makes an import that is under way count for nothing. */
function useLutImport(
  projectId: string,
  assetId: string,
  onImported: (lut: Awaited<ReturnType<typeof importLutFile>>) => void,
): LutImport {
  const { editing } = useCanvasCards();
  const [isImporting, setImporting] = useState(false);
  const [problem, setProblem] = useState<Failure>();
  // The token of the import under way, or null when there is none. It is a ref because it must
  // take effect at once, while state would change only with the next render.
  const current = useRef<object | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another medium starts afresh
  useEffect(
    () => () => {
      // Runs when the project or asset changes and when the panel goes. The import itself is not
      // stopped; without its token it merely no longer reports. The busy flag is reset here
      // because the abandoned run returns before it would do so.
      current.current = null;
      setImporting(false);
    },
    [projectId, assetId],
  );
  return {
    isImporting,
    problem,
    forgetProblem: () => setProblem(undefined),
    async importFile(file) {
      // A second file is ignored, not queued, while the first is under way.
      if (current.current) return;
      // An empty object equals only itself, so a run can tell its own token from that of a later
      // run, which a plain flag could not.
      const run = {};
      current.current = run;
      setImporting(true);
      setProblem(undefined);
      try {
        const lut = await importLutFile(editing, file);
        // Inside the `try`, so an error thrown while the result is handed on is also shown as a
        // problem.
        if (current.current === run) onImported(lut);
      } catch (error) {
        if (current.current !== run) return;
        const failure = failureOf(error);
        // A failure with a code explains itself and is kept; anything else gives way to a general
        // sentence.
        setProblem(failure.code ? failure : failureOf('LUT 导入未完成，请查看工程素材。'));
      }
      // An outdated run leaves here, or it would clear the token and the busy flag of the import
      // that followed it.
      if (current.current !== run) return;
      current.current = null;
      setImporting(false);
    },
  };
}

/**
 * The visible button only passes its click to a hidden file input, which opens the system's file
 * dialog.
 */
function LutFileButton(props: LutImport & { disabled: boolean; actionId: string }) {
  const { isImporting, importFile, disabled, actionId } = props;
  const t = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const take = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Taken before the value is emptied, since that empties the list of files too.
    const file = target.files?.[0];
    // The same file may be chosen again.
    target.value = '';
    // There is no file if the choice came back empty, and then nothing starts.
    if (file) importFile(file);
  };
  return (
    <>
      <Button
        icon={FileUp}
        busy={isImporting}
        disabled={disabled}
        actionId={actionId}
        onClick={() => input.current?.click()}
      >
        {t(isImporting ? '正在保存' : '导入')}
      </Button>
      <input ref={input} type="file" accept=".cube" hidden onChange={take} />
    </>
  );
}
