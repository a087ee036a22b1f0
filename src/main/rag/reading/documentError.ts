/** Why a document can't be indexed, in words for its owner; anything else that a reader throws means a damaged file. */
export class DocumentError extends Error {}
