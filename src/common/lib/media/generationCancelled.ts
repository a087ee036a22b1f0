/** What a run says of itself that the user has stopped or declined. Models read it; people are told that it was stopped. */
export const GENERATION_CANCELLED = 'Generation cancelled.'
