import type { ReactNode } from 'react';
import type { ProjectedNode } from './card-props.ts';

/** Draws the content of a card; nothing for a node that has none. */
export type RenderCard = (node: ProjectedNode, selected: boolean, compact: boolean) => ReactNode;
