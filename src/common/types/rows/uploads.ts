/** Large requests of the window, which the main process sends on for it while they still arrive. */
import { invoke, type IpcRow } from '../rows.ts'

export interface UploadRequest {
  url: string
  headers: Record<string, string>
  /** In bytes. */
  size: number
}

export interface UploadAnswer {
  status: number
  statusText: string
  headers: Record<string, string>
  body: string
}

export const uploadsRows = {
  /** Answers with what the server says at the end. The window names the upload, so that it can go on at once. */
  'uploads:start': invoke<[id: string, request: UploadRequest], UploadAnswer>(),
  /** Answers when the next piece may come. */
  'uploads:add': invoke<[id: string, piece: Uint8Array], void>(),
  'uploads:stop': invoke<[id: string], void>(),
} satisfies Record<string, IpcRow>
