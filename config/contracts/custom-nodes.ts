// Custom nodes: what a definition may declare, and when two definitions are the same registered function.

/** The limits of custom nodes; every process reads this one table. */
export const customNodeContract = {
  dataTypes: [
    'frame',
    'video',
    'camera',
    'asset',
    'script',
    'audio',
    'depth-image',
    'depth-video',
    'normal',
    'mask',
    'pose',
    'metadata',
  ],
  previewKinds: ['image', 'video', 'audio', 'text', 'json', 'depth', 'model', 'html', 'none'],
  maxPorts: 40,
  maxFormats: 40,
  textLimits: { id: 200, name: 80, description: 1000, instruction: 4000 },
} as const;

export type CustomNodeDataType = (typeof customNodeContract.dataTypes)[number];
export type CustomNodePreviewKind = (typeof customNodeContract.previewKinds)[number];
