/**
 * Consent: what the user has agreed to in advance, and the questions that the main process puts to the window. Grant
 * keys are built in ../lib/grantKeys.ts.
 */
import { z } from 'zod'

/** `remember`: ticked while answering a question; `pre-grant`: given ahead in the settings. */
export const PermissionGrantOriginSchema = z.enum(['remember', 'pre-grant'])
export type PermissionGrantOrigin = z.infer<typeof PermissionGrantOriginSchema>

const PermissionGrantSchema = z.object({
  key: z.string().min(1).max(200),
  origin: PermissionGrantOriginSchema,
  /** Milliseconds since 1970. */
  createdAt: z.number(),
})
export type PermissionGrant = z.infer<typeof PermissionGrantSchema>

export const PermissionGrantsFileSchema = z.object({
  schemaVersion: z.literal(1),
  grants: z.record(z.string(), PermissionGrantSchema),
})
export type PermissionGrantsFile = z.infer<typeof PermissionGrantsFileSchema>

const PermissionsPromptBodySchema = z.discriminatedUnion('kind', [
  /** Would a remote turn of the Home Agent take a question for this conversation? */
  z.object({ kind: z.literal('is-remote') }),
  /** Ask, unless skipping, and download; the models are `DownloadModelParam`s, passed through untouched. */
  z.object({ kind: z.literal('download'), models: z.array(z.unknown()), skipConfirmation: z.boolean() }),
  z.object({ kind: z.literal('vram-warning'), presetName: z.string(), message: z.string() }),
  /** The turn behind an open question has ended: forget the question without answering. */
  z.object({ kind: z.literal('drop') }),
])
export type PermissionsPromptBody = z.infer<typeof PermissionsPromptBodySchema>

export type PermissionsPromptPayload = PermissionsPromptBody & {
  /** Of a `drop`: the question it drops. */
  requestId: string
  /** Present when the question holds up a turn; it is shown in that turn's session. */
  conversationKey?: string
}

/** The outcome of a `vram-warning`. */
export interface VramWarningAnswer {
  confirmed: boolean
  remember: boolean
}

export type PermissionsPromptResponse = { requestId: string } & (
  | { progress: true }
  /** The user has answered; the download itself has still to settle. */
  | { answered: true }
  | { result: unknown }
  /** `cancelled`: the user declined, which is a quiet end and no failure. */
  | { error: string; cancelled?: boolean }
)

export interface DownloadConsentOptions {
  /** The conversation that shows the card, and whose turn gives up its place while the user decides. */
  conversationKey?: string
}

/** `cancelled` tells a refusal by the user from a failure. */
export type DownloadConsentResult = { success: true } | { success: false; error: string; cancelled?: boolean }

export interface VramWarningRequest {
  presetName: string
  message: string
}
