/**
 * What a run hands to ComfyUI lies in its folder of inputs, among files that people have put there themselves. This begins
 * the names of ours.
 */
export const RUN_INPUT = 'zembrix-'
