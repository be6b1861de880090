// The same nodes and edges on the best-known node-graph library for React, as its documentation shows it.
import {
  Handle,
  type Node,
  type NodeProps,
  Position,
  ReactFlow,
  useEdgesState,
  useNodesState,
} from '@xyflow/react';
import { memo } from 'react';
import { createRoot } from 'react-dom/client';
import '@xyflow/react/dist/style.css';
import { gridDocument } from '../canvas-page/documents.ts';

type Card = Node<{ title: string; text: string }>;

/**
 * `memo` skips a card whose props did not change, so moving one node need not render the others.
 * The fixed 350 by 200 includes padding and border because of `border-box`.
 */
const PlainCard = memo(({ data }: NodeProps<Card>) => (
  <div
    style={{
      boxSizing: 'border-box',
      width: 350,
      height: 200,
      padding: 13,
      border: '1px solid #dddfe5',
      borderRadius: 16,
      background: '#fff',
      fontSize: 11,
    }}
  >
    <Handle type="target" position={Position.Left} />
    <strong>{data.title}</strong>
    <p>{data.text}</p>
    <button type="button">…</button>
    <Handle type="source" position={Position.Right} />
  </div>
));
/**
 * Kept outside the component so that each render passes the same object. The library takes a new
 * object for new node types and warns about it.
 */
const nodeTypes = { card: PlainCard };

/**
 * Without `nodes` in the address this is 0, since `Number(null)` is 0.
 */
const count = Number(new URLSearchParams(location.search).get('nodes'));
const canvas = gridDocument(count);
const firstNodes: Card[] = canvas.nodes.map(({ id, position, data }) => ({
  id,
  type: 'card',
  position,
  data: { title: String(data.title), text: String(data.text) },
}));
/**
 * Only the names of the two ends differ between the documents here and what the library expects.
 */
const firstEdges = canvas.edges.map((edge) => ({
  id: edge.id,
  source: edge.sourceNodeId,
  target: edge.targetNodeId,
}));

function Peer() {
  const [nodes, , onNodesChange] = useNodesState(firstNodes);
  const [edges, , onEdgesChange] = useEdgesState(firstEdges);
  // `minZoom` is far below the library's default of 0.5, so that `fitView` can zoom out enough to
  // show thousands of cards.
  return (
    <ReactFlow
      nodes={nodes}
      edges={edges}
      nodeTypes={nodeTypes}
      onNodesChange={onNodesChange}
      onEdgesChange={onEdgesChange}
      minZoom={0.01}
      panOnScroll
      fitView
    />
  );
}

createRoot(document.getElementById('root')!).render(<Peer />);
