import { useMemo } from 'react';
import Markdown, { type Options } from 'react-markdown';
import { isTangled } from '../../../config/contracts/values/shown-text.ts';
import './marked-text.css';

/** A text with marks, whoever wrote it; as it was written where reading its marks would hold up the window. */
export function MarkedText(props: Options) {
  const text = props.children ?? '';
  const isPlain = useMemo(() => isTangled(text), [text]);
  return isPlain ? <span className="ui-plain-text">{text}</span> : <Markdown {...props} />;
}
