/*
 * Checks the rules behind the main button without drawing a panel: which settings are handed over,
 * when the button may be pressed and what it says. Each case starts from one state in which
 * nothing is held back and changes the few fields it is about, so a failure points to those
 * fields.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appliedSettings, applyLabel, canApply, type ToolState } from './apply-tool.ts';

/**
 * The changes are spread last and so win over the defaults. The default tool, crop, has no special
 * rule in canApply or appliedSettings.
 */
const state = (changes: Partial<ToolState>): ToolState => ({
  tool: 'crop',
  settings: {},
  sourceAssetId: 'asset:photo',
  isBusy: false,
  isPreviewReady: true,
  isApplicable: true,
  isEditingOnImage: false,
  replacesCell: false,
  hasOwnOutputSize: false,
  isRepairReady: false,
  isBindingVerified: true,
  canRefineEdge: false,
  ...changes,
});

test('a storyboard is handed over with the size of its sheet', () => {
  // Three columns of 512 make a sheet 1536 wide. The ratio holds for the whole sheet, not for a
  // cell, so its height is 1536 × 3 / 8 = 576.
  const settings = { columns: 3, rows: 2, storyboardCellWidth: 512, storyboardRatio: '8:3' };
  const tool = 'storyboard-grid';
  const applied = appliedSettings(state({ tool, settings }));
  assert.deepEqual([applied?.storyboardOutputWidth, applied?.storyboardOutputHeight], [1536, 576]);
  // Strict equality: the very same settings object comes back, not a copy with sizes added.
  assert.equal(appliedSettings(state({ tool, settings, hasOwnOutputSize: true })), settings);
  assert.equal(appliedSettings(state({ tool, settings: { columns: 99 } })), undefined);
});

test('a cut-out waits until its mask belongs to this picture', () => {
  // Leaves only the picture's id in the binding, since canApply compares nothing else in it.
  const bound = (sourceAssetId: string) => ({ foregroundCorrections: { sourceAssetId } });
  const tool = 'remove-bg';
  assert.ok(canApply(state({ tool, settings: bound('asset:photo') })));
  assert.ok(!canApply(state({ tool, settings: bound('asset:other') })));
  assert.ok(!canApply(state({ tool, settings: bound('asset:photo'), isBindingVerified: false })));
  assert.ok(!canApply(state({ tool: 'panorama-repair' })));
});

test('the button says what it will do', () => {
  // The empty objects count as set, because applyLabel asks for truthiness. The same settings give
  // three labels, which shows the order of its checks.
  const settings = { foregroundRefine: true, foregroundEdgeRefinement: {}, foregroundCorrections: {} };
  const labels = [
    state({ tool: 'remove-bg', settings, replacesCell: true }),
    state({ tool: 'remove-bg', settings, canRefineEdge: true }),
    state({ tool: 'remove-bg', settings }),
    state({ tool: 'layers', settings: { foregroundCorrections: {} } }),
    state({ tool: 'erase', isEditingOnImage: true }),
    state({ tool: 'enhance' }),
  ].map((each) => applyLabel(each));
  assert.deepEqual(labels, [
    '替换并保存',
    '细化当前边缘',
    '重新识别并细化',
    '应用主体调整',
    '擦除',
    '应用并生成',
  ]);
  // Erasing on the picture drops the prompt and keeps the other settings.
  const erased = state({ tool: 'erase', isEditingOnImage: true, settings: { prompt: 'a', brushSize: 8 } });
  assert.deepEqual(appliedSettings(erased), { brushSize: 8 });
});
