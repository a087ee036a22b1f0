/** Runs the real download service against a hub, as the application runs it. */
import { join } from 'node:path'
import { startService, type Service, type ServiceOptions } from './startService.ts'

export const aiBackendFolder = join(import.meta.dirname, '..', '..', 'backends', 'ai-backend')

export type DownloadRecord = { type: string } & Record<string, unknown>

export interface AiBackend extends Service {
  /** The records of one download as they come, without the signs of life. */
  download(models: unknown[], hubToken?: string): AsyncGenerator<DownloadRecord>
}

export async function startAiBackend(
  hubUrl: string,
  { env, folder = aiBackendFolder, runner }: Partial<ServiceOptions> = {},
): Promise<AiBackend> {
  const service = await startService({ folder, runner, env: { HF_ENDPOINT: hubUrl, ...env } })
  return {
    ...service,
    async *download(models, hubToken) {
      const headers = hubToken ? { Authorization: `Bearer ${hubToken}` } : undefined
      const response = await service.call('/api/downloadModel', { data: models }, headers)
      let text = ''
      for await (const piece of response.body!.pipeThrough(new TextDecoderStream())) {
        const records = (text + piece).split('\0')
        text = records.pop()!
        for (const record of records) {
          const parsed = JSON.parse(record.replace(/^data:/, '')) as DownloadRecord
          if (parsed.type !== 'alive') yield parsed
        }
      }
    },
  }
}

/** The whole stream but its progress, which depends on the speed of the machine. */
export async function collect(records: AsyncIterable<DownloadRecord>): Promise<DownloadRecord[]> {
  const all = []
  for await (const record of records) if (record.type !== 'download_model_progress') all.push(record)
  return all
}
