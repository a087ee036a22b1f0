/** Which media workflows the tools of a model may use, and which one they reach for by themselves. */

/** By slot: a tool's name, a colon and a media type. */
const INITIAL_DEFAULT_WORKFLOWS: Readonly<Record<string, string>> = {
  'comfyUI:image': 'Draft Image',
  'comfyUiImageEdit:image': 'Edit By Prompt',
}

/** On, unless switched off. */
export function isWorkflowEnabled(enablement: Readonly<Record<string, boolean>>, presetName: string): boolean {
  return enablement[presetName] ?? true
}

/** A stored choice that is off or deleted now yields to the next rule, and counts again when it is back. */
export function resolveDefaultWorkflow(
  stored: Readonly<Record<string, string>>,
  slot: string,
  available: readonly string[],
): string | null {
  const wishes = [stored[slot], INITIAL_DEFAULT_WORKFLOWS[slot]]
  return wishes.find((name) => name !== undefined && available.includes(name)) ?? available[0] ?? null
}
