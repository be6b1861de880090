import { createElement, type HTMLAttributes, type ReactNode, type Ref } from 'react';

export type LayerProps = HTMLAttributes<HTMLDivElement> & { ref?: Ref<HTMLDivElement> };

/** A box of a component's view, with more boxes or a text in it. */
export const Layer = (props: LayerProps): ReactNode => createElement('div', props);
