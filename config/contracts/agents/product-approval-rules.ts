// Where operations of agents name what they delete or move, and from how many targets on a batch is asked about.

export interface OperationTargets {
  /** Types in their normal form: without separators, in lower case. */
  readonly types: readonly string[];
  /** Every method without it. */
  readonly methods?: readonly string[];
  /** A change of these is a move. */
  readonly moveFields?: readonly string[];
  readonly idFields: readonly string[];
  readonly arrayFields: readonly string[];
  readonly domain: string;
}

export const PRODUCT_APPROVAL_RULES = Object.freeze({
  validationMethods: ['canvas.edit', 'canvas.arrange', 'project.edit'],
  deletedTypes: [
    'deletenode',
    'deletenodes',
    'removenode',
    'removenodes',
    'deleteasset',
    'deleteclip',
    'deletetrack',
    'deleterange',
    'removetextclip',
    'remove',
    'removeclip',
  ],
  movedTypes: ['movenode', 'movenodes', 'moveasset', 'moveassets', 'updatenode'],
  operationTargets: [
    {
      types: ['deletenode', 'deletenodes', 'removenode', 'removenodes', 'movenode', 'movenodes'],
      idFields: ['nodeId', 'id'],
      arrayFields: ['nodeIds', 'ids'],
      domain: 'node',
    },
    {
      types: ['updatenode'],
      moveFields: ['position', 'parentId'],
      idFields: ['nodeId', 'id'],
      arrayFields: [],
      domain: 'node',
    },
    {
      types: ['deleteasset', 'moveasset', 'moveassets'],
      idFields: ['assetId', 'id'],
      arrayFields: ['assetIds'],
      domain: 'asset',
    },
    {
      types: ['deleteclip', 'removetextclip'],
      idFields: ['clipId', 'id'],
      arrayFields: ['clipIds'],
      domain: 'clip',
    },
    {
      types: ['deletetrack', 'deleterange'],
      idFields: ['trackId', 'id'],
      arrayFields: ['trackIds'],
      domain: 'track',
    },
  ] as readonly OperationTargets[],
  targetIdFields: ['nodeIds', 'assetIds', 'clipIds'],
  /** What comes from outside is brought in piece by piece. */
  singleMethods: ['browser.import_selection'] as readonly string[],
  threshold: 20,
  targetActionMethod: /(?:^|[._-])(?:move|archive|hide|reassign)/i,
  batchMethod: /(?:^|[._-])batch(?:[._-]|$)/i,
});
