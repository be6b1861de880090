// The settings of a tool in a few words, for whoever has to name them: what is set alike stands together.
import { isText, listOf } from '../json-values.ts';
import type { SettingControl } from './setting-controls.ts';

function formOf({ choices, minimum, maximum, type, schema }: SettingControl): string {
  if (choices) return choices.map(({ value }) => value).join('|');
  const [example] = listOf(schema?.examples);
  if (isText(example)) return `as "${example}"`;
  if (minimum === undefined && maximum === undefined) return type;
  return `${minimum ?? 'any'} to ${maximum ?? 'any'}`;
}

export function settingsInBrief(controls: readonly SettingControl[]): string {
  const alike = Map.groupBy(controls, formOf);
  return [...alike].map(([form, set]) => `${set.map(({ id }) => id).join(', ')} (${form})`).join(', ');
}

/** Of a part of them: files and the like are chosen by hand. */
export const isSetInWords = ({ maximum, choices, schema }: SettingControl): boolean =>
  maximum !== undefined || choices !== undefined || schema?.examples !== undefined;
