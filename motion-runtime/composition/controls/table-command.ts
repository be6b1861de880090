// Replaces the rows of a table. Rows that were there before keep their names.
import { isObject, isText, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ParameterSetting } from '../instances/component-definition.ts';
import { addressedParameter, type Command, type ControlCommand } from './command-context.ts';
import { listUpTo, recordOf } from './command-values.ts';
import { parseControlTable } from './control-table.ts';
import { MAX_ROWS, rowValues } from './control-value.ts';

interface TableRow {
  id: string;
  values: JsonObject;
}

export const table: Command = (command, tools) => {
  const { stored, name, setting } = addressedParameter(command, tools);
  if (setting.kind !== 'table') throw new Error('控件参数不是表格。');
  // Until a table has been stored, the default of the parameter counts as the rows before.
  const kept = Object.hasOwn(stored.values, name) ? stored.values[name] : setting.default;
  const before = (Array.isArray(kept) ? kept.filter(isObject) : []) as unknown as TableRow[];
  // A command may name another column to recognise rows by, for this one replacement.
  const identity = isText(command.identity) ? command.identity : setting.identity;
  const identityOf = ({ values }: Pick<TableRow, 'values'>): unknown =>
    identity !== undefined && isObject(values) && Object.hasOwn(values, identity)
      ? values[identity]
      : undefined;

  const rows = sourceRows(command).map((source, index): TableRow => {
    const values = rowValues(setting, converted(setting, recordOf(source, '表格'), command));
    // Without an identity column, rows are matched by place, otherwise by the value in that
    // column. If rows a and b come back as b and a, the column lets each keep its id, while by
    // place the ids would change hands. A row without that value matches nothing and gets a new
    // id.
    const known =
      identity === undefined
        ? before[index]
        : before.find((row) => identityOf(row) !== undefined && identityOf(row) === identityOf({ values }));
    return { id: known?.id ?? crypto.randomUUID(), values };
  });

  const { minItems = 0, maxItems = MAX_ROWS } = setting;
  if (rows.length < minItems || rows.length > maxItems) throw new Error('控件表格行数超出范围。');
  const identities = identity === undefined ? [] : rows.map(identityOf);
  // Rows that lack the identity value count as equal here, so two of them are refused as well.
  if (new Set(identities).size < identities.length || new Set(rows.map(({ id }) => id)).size < rows.length) {
    throw new Error('控件表格的行身份重复。');
  }
  // Stored only after the checks, so a refused table leaves the earlier rows in place.
  stored.values[name] = rows;
};

/**
 * Rows given as a list win over text, and the delimiter is then not looked at.
 */
function sourceRows({ rows, text, delimiter = ',' }: ControlCommand): unknown[] {
  if (rows !== undefined) return listUpTo(rows, MAX_ROWS, '表格');
  if (!isText(text) || !isText(delimiter)) throw new Error('表格内容或分隔符无效。');
  return parseControlTable(text, delimiter);
}

/** Cells by the columns of the parameter, which may have other names in the source. */
function converted(
  { columns = {} }: ParameterSetting,
  source: JsonObject,
  command: ControlCommand,
): JsonObject {
  // Maps a column of the parameter to its name in the source: with { price: 'Cost' }, the cell
  // price is read from Cost.
  const names = isObject(command.columns) ? command.columns : {};
  const cells = Object.entries(columns).map(([name, column]) => {
    const from = Object.hasOwn(names, name) ? String(names[name]) : name;
    const cell = Object.hasOwn(source, from) ? source[from] : undefined;
    return [name, isText(cell) ? cellValue(cell, column) : cell];
  });
  return Object.fromEntries(cells);
}

function cellValue(text: string, column: ParameterSetting): unknown {
  // Blank text stays text, since Number would turn it into 0.
  if (typeof column.default === 'number' && text.trim() !== '') return Number(text);
  if (column.kind === 'boolean' && /^(?:true|false)$/i.test(text)) return text.toLowerCase() === 'true';
  return text;
}
