/** How the person in a picture is to be staged anew. It stands in the data of the node that is generated from it. */
export interface ImageReferenceDraft {
  /** Assets: the picture that is edited, and what it takes over. */
  original?: string;
  pose?: string;
  clothing?: string;
  /** Shows where in the picture the person and the garment are. */
  layout?: string;
  /** In their libraries. */
  poseLibraryId?: string;
  clothingLibraryId?: string;
}
