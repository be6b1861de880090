/*
 * Holds the state around a table: the chosen cell, whether it is being written, and the draft of
 * its text. The table itself is derived from the node's data, and each edit builds a new one
 * through the functions of table-edits and hands it to update. The chosen place is stored with the
 * table it was chosen in, so that it can be moved when another table arrives. The grid reports
 * choices and keys back here, while the toolbar acts on the chosen cell or, without one, at the
 * end of the table.
 */
import {
  BetweenHorizontalStart,
  BetweenVerticalStart,
  FileUp,
  FoldHorizontal,
  FoldVertical,
  Table2,
} from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  type DelimitedTable,
  parseDelimitedTable,
} from '../../../config/canvas-model/kinds/delimited-table.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { NodeOverview } from '../../canvas-view/cards/node-overview.tsx';
import { useNodeToolbarToolPreference } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { textIn } from '../../media/text-files/text-in.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { useAutoNodeSize } from '../frame/use-auto-node-size.ts';
import { useNodeDraft } from '../frame/use-node-draft.ts';
import { useNodeEditing } from '../frame/use-node-editing.ts';
import { CardActionBar } from '../toolbar/card-action-bar.tsx';
import { NodeToolbarTools } from '../toolbar/node-toolbar-tools.tsx';
import type { NodeToolbarTool } from '../toolbar/node-tools.ts';
import {
  cellAt,
  HEADER_ROW,
  placeAfterChange,
  type TablePlace,
  tableOf,
  withCell,
  withColumnAfter,
  withoutColumn,
  withoutRow,
  withRowAfter,
} from './table-edits.ts';
import { CellDraftContext, TableGrid } from './table-grid.tsx';

const PREFIX = 'canvas.table-node';
/**
 * A header cell, so that a table without rows has somewhere to begin as well.
 */
const FIRST: TablePlace = { row: HEADER_ROW, column: 0 };
const PINNED = ['add-row', 'add-column', 'remove-row', 'remove-column', 'import'];

/** A table that is written in place, or read from a file. */
export function TableNodeCard(props: NodeCardProps) {
  const { node, isSelected, compactPreview } = props;
  const t = useTranslate();
  const surface = useCanvasSurface();
  const { editing, locked } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const input = useRef<HTMLInputElement>(null);
  // Null means that nothing is chosen. An entry whose place is null means that the chosen cell was
  // lost in a change, and lasts only until the effect below clears it.
  const [chosen, setChosen] = useState<{ place: TablePlace | null; table: DelimitedTable } | null>(null);
  const [isWriting, setWriting] = useNodeEditing(node.id);
  const { pinned, showNames } = useNodeToolbarToolPreference('table', PINNED, false);
  useAutoNodeSize(node);
  const data = dataOf(node);
  // Compared by identity with chosen.table below: made anew in each render, it would set the state
  // again and again without end.
  const table = useMemo(() => tableOf(data), [data]);
  const { columns, rows } = table;
  const setPlace = useCallback((place: TablePlace | null) => setChosen(place && { place, table }), [table]);
  // Somebody else may add and remove rows meanwhile.
  if (chosen?.place && chosen.table !== table) {
    // Set while rendering, so React runs this component again before the grid is drawn with a
    // place that now means another cell. If row 2 is chosen and row 0 goes, the place becomes row
    // 1.
    setChosen({ place: placeAfterChange(chosen.table, table, chosen.place), table });
  }
  // A lost cell differs from no choice: its place stays null even during writing, where no choice
  // would fall back to the first header cell and point the draft there.
  const isGone = chosen?.place === null;
  useEffect(() => {
    if (!isGone) return;
    // Both are reset together. With only the choice cleared, writing would go on in the first
    // header cell.
    setWriting(false);
    setChosen(null);
  }, [isGone, setWriting]);
  // Whoever opens the card by the keyboard begins at the start.
  const place = chosen ? chosen.place : isWriting ? FIRST : null;
  // Null is a refused change, such as a row beyond the limit, and leaves the node as it is.
  const change = (next: DelimitedTable | null) => next && update({ ...next });
  const draft = useNodeDraft({
    projectId: editing.projectId,
    stored: place ? cellAt(table, place) : '',
    save: (text) => place && change(withCell(table, place, text)),
    label: '表格',
    waitsForCommit: true,
  });

  /** What was just written in a cell is in it already. */
  const addLastRow = (column: number) => {
    // The rendered table may lag behind a commit made a moment ago, and adding the row to it would
    // undo that cell.
    const stored = nodesById(editing.getDocument()).get(node.id);
    const next = stored && withRowAfter(tableOf(dataOf(stored)), rows.length - 1);
    // With the node gone or the row limit reached there is no new cell to go on in, so writing
    // ends.
    if (!next) return setWriting(false);
    change(next);
    // The new row's index is the old length: 3 in a table that had three rows. When equal data
    // comes back as another object, placeAfterChange keeps that index.
    setChosen({ place: { row: rows.length, column }, table: next });
  };
  // The same ones for each letter, which must not draw thousands of cells anew.
  const newest = useRef(addLastRow);
  // Renewed in each render, so the stable callback below works with the present rows and not with
  // those of the first render.
  newest.current = addLastRow;
  const onNewRow = useCallback((column: number) => newest.current(column), []);
  const onLeave = useCallback(() => surface?.engine.focusCard(node.id), [surface, node.id]);

  const importTable = async (file: File | undefined) => {
    if (!file) return;
    try {
      // Reading and parsing come first, so a file that fails in either leaves both the table and
      // the choice untouched.
      update({ ...parseDelimitedTable(await textIn(file)) });
      setPlace(null);
    } catch (error) {
      void showAlert(failureOf(error));
    }
  };
  const tools: NodeToolbarTool[] = [
    { id: 'add-row', label: '添加行', icon: BetweenHorizontalStart },
    { id: 'add-column', label: '添加列', icon: BetweenVerticalStart },
    { id: 'remove-row', label: '删除行', icon: FoldVertical, disabled: !place || place.row === HEADER_ROW },
    { id: 'remove-column', label: '删除列', icon: FoldHorizontal, disabled: !place || columns.length === 1 },
    { id: 'import', label: '从文件读取表格', icon: FileUp },
  ];
  const pick = (tool: string) => {
    // Without a chosen cell both defaults apply, and new rows and columns go to the end. With a
    // header cell chosen, row is −1 and the new row becomes the first.
    const { row = rows.length - 1, column = columns.length - 1 } = place ?? {};
    if (tool === 'import') input.current?.click();
    else if (tool === 'add-row') change(withRowAfter(table, row));
    else if (tool === 'add-column') {
      // The number is a count and not a position: added after the first of three columns, the new
      // one is still number 4.
      change(withColumnAfter(table, column, t('列 {number}', { number: columns.length + 1 })));
    } else {
      change(tool === 'remove-row' ? withoutRow(table, row) : withoutColumn(table, column));
      setPlace(null);
    }
  };

  const title = data.title || t('表格');
  const body = (
    <>
      {compactPreview ? (
        <NodeOverview node={node} />
      ) : (
        <CellDraftContext value={draft}>
          <TableGrid
            label={title}
            table={table}
            place={isSelected ? place : null}
            canEdit={isSelected && !locked}
            isWriting={isWriting}
            onWriting={setWriting}
            onPlace={setPlace}
            write={draft.write}
            commit={draft.commit}
            onNewRow={onNewRow}
            onLeave={onLeave}
          />
        </CellDraftContext>
      )}
      <input
        ref={input}
        type="file"
        hidden
        accept=".csv,.tsv,.txt"
        onChange={(event) => {
          void importTable(event.target.files?.[0]);
          // Emptied so that picking the same file again counts as a change; the file itself has
          // been taken out already.
          event.target.value = '';
        }}
      />
    </>
  );
  return renderNodeFrame(props, title, Table2, body, 'table', {
    actionId: PREFIX,
    renderToolbarTools: (toolbar) => (
      <>
        <NodeToolbarTools
          actionPrefix={PREFIX}
          owner="table"
          tools={tools}
          pinned={pinned}
          defaultPinned={PINNED}
          showNames={showNames}
          toolbarRef={toolbar}
          disabled={locked}
          activeTool={null}
          onPick={pick}
        />
        <CardActionBar node={node} actionPrefix={PREFIX} content=".table-grid" />
      </>
    ),
  });
}
