/**
 * What a channel needs to run, one file a kind: secrets encrypted, the rest in the clear, and whether the user has tested the
 * channel and wants it. An empty secret means "keep what is stored": only clearing a channel removes it.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { CHANNEL_FIELD_SPEC } from '../../../../common/lib/channels/vocabulary.ts'
import { hasErrorCode } from '../../../../common/lib/hasErrorCode.ts'
import { READING, withPatience } from '../../../../common/lib/patience.ts'
import type { ChannelKind, ChannelPrefsFlags } from '../../../../common/types/homeAgent.ts'
import type { IpcMutationResult } from '../../../../common/types/rows.ts'
import type { Secrets } from '../../../../shell/system/secrets.ts'
import { replaceFileSync } from '../../../kernel/files/atomicFile.ts'
import { makeWriteChains, removeFile } from '../../../kernel/files/jsonFiles.ts'
import { mutation } from '../../../kernel/wire/answers.ts'
import type { Log } from '../../../observability/log.ts'

const EncryptedFieldSchema = z.object({ type: z.literal('Buffer'), data: z.array(z.int().min(0).max(255)) })
type EncryptedField = z.infer<typeof EncryptedFieldSchema>

const ChannelConfigFileSchema = z.object({
  kind: z.string(),
  encryptedFields: z.record(z.string(), EncryptedFieldSchema),
  publicFields: z.record(z.string(), z.string()),
  prefs: z.object({ verified: z.boolean(), enabled: z.boolean() }).optional(),
})
type ChannelConfigFile = z.infer<typeof ChannelConfigFileSchema>

const LegacyTelegramSchema = z.object({
  encryptedToken: EncryptedFieldSchema.optional(),
  chatId: z.string().optional(),
})
const LegacySlackSchema = z.object({
  encryptedBotToken: EncryptedFieldSchema.optional(),
  encryptedAppToken: EncryptedFieldSchema.optional(),
  userId: z.string().optional(),
})

const legacyFiles: Partial<Record<ChannelKind, { name: string; convert(legacy: unknown): ChannelConfigFile | null }>> =
  {
    telegram: { name: 'home-agent-config.json', convert: migrateLegacyTelegramConfig },
    slack: { name: 'home-agent-slack-config.json', convert: migrateLegacySlackConfig },
  }

/** A token that was copied with a line break works all the same. */
function normalizeChannelSecret(kind: ChannelKind, field: string, value = ''): string {
  const trimmed = value.trim()
  return CHANNEL_FIELD_SPEC[kind].passphrases?.includes(field) ? trimmed : trimmed.replace(/\s/g, '')
}

async function buildChannelConfigFile(
  kind: ChannelKind,
  config: Record<string, string | undefined>,
  stored: ChannelConfigFile | null,
  encrypt: (text: string) => Promise<EncryptedField>,
): Promise<ChannelConfigFile> {
  const fields = CHANNEL_FIELD_SPEC[kind]
  const encryptedFields: ChannelConfigFile['encryptedFields'] = {}
  for (const name of fields.requiredSecrets) {
    const secret = normalizeChannelSecret(kind, name, config[name])
    const kept = secret ? await encrypt(secret) : stored?.encryptedFields[name]
    if (kept) encryptedFields[name] = kept
  }
  const publicFields = Object.fromEntries(fields.publicFields.map((name) => [name, config[name]?.trim() ?? '']))
  return { kind, encryptedFields, publicFields, ...(stored?.prefs && { prefs: stored.prefs }) }
}

/** A channel that was complete worked, so it stays tested and on. */
function migrateLegacyTelegramConfig(legacy: unknown): ChannelConfigFile | null {
  const { encryptedToken, chatId = '' } = LegacyTelegramSchema.parse(legacy)
  if (!encryptedToken) return null
  const wasWorking = chatId !== ''
  return {
    kind: 'telegram',
    encryptedFields: { token: encryptedToken },
    publicFields: { chatId },
    prefs: { verified: wasWorking, enabled: wasWorking },
  }
}

function migrateLegacySlackConfig(legacy: unknown): ChannelConfigFile | null {
  const { encryptedBotToken, encryptedAppToken, userId = '' } = LegacySlackSchema.parse(legacy)
  if (!encryptedBotToken || !encryptedAppToken) return null
  const wasWorking = userId !== ''
  return {
    kind: 'slack',
    encryptedFields: { botToken: encryptedBotToken, appToken: encryptedAppToken },
    publicFields: { userId },
    prefs: { verified: wasWorking, enabled: wasWorking },
  }
}

export type ChannelFiles = ReturnType<typeof createChannelFiles>

export function createChannelFiles(
  folder: string,
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>,
  log: Pick<Log, 'info' | 'warn'>,
) {
  const source = 'home-agent-backend'
  const chains = makeWriteChains()
  const pathOf = (kind: ChannelKind) => join(folder, `home-agent-channel-${kind}.json`)
  const migrated = migrateLegacyConfigs()

  /** null: there is none, or a damaged one. Fails where it can't be read now: written anew, it would lose its secrets. */
  async function read(kind: ChannelKind): Promise<ChannelConfigFile | null> {
    const text = await withPatience(() => readFile(pathOf(kind), 'utf8'), READING).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return ''
      throw error
    })
    try {
      return ChannelConfigFileSchema.parse(JSON.parse(text))
    } catch {
      return null
    }
  }

  /** Without a key ring, and with the user's consent, the secrets are plain text. */
  function write(kind: ChannelKind, file: ChannelConfigFile): void {
    replaceFileSync(pathOf(kind), JSON.stringify(file), 0o600)
  }

  /** Encrypting takes a while, so a kind's changes come one after another. */
  async function change<Result>(kind: ChannelKind, job: () => Promise<Result>): Promise<Result> {
    await migrated
    return chains.serialize(kind, job)
  }

  const encrypt = async (text: string): Promise<EncryptedField> => ({
    type: 'Buffer',
    data: [...(await secrets.encrypt(text))],
  })

  /** Copies what an older version left. Its files stay for that version until their channel is cleared. */
  async function migrateLegacyConfigs(): Promise<void> {
    for (const [kind, { name, convert }] of Object.entries(legacyFiles) as [
      ChannelKind,
      NonNullable<(typeof legacyFiles)[ChannelKind]>,
    ][]) {
      try {
        if (existsSync(pathOf(kind)) || !existsSync(join(folder, name))) continue
        const file = convert(JSON.parse(await readFile(join(folder, name), 'utf8')))
        if (!file) continue
        write(kind, file)
        log.info(`Migrated legacy ${kind} config to channel layout`, source)
      } catch (error) {
        const label = kind === 'telegram' ? 'Telegram' : 'Slack'
        log.warn(`${label} config migration skipped: ${error}`, source)
      }
    }
  }

  return {
    saveChannelConfig: (kind: ChannelKind, config: Record<string, string | undefined>): Promise<IpcMutationResult> =>
      mutation(() =>
        change(kind, async () => write(kind, await buildChannelConfigFile(kind, config, await read(kind), encrypt))),
      ),

    /** null: there is none, or none that can be read. */
    async loadChannelConfig(kind: ChannelKind): Promise<Record<string, string> | null> {
      const file = await change(kind, () => read(kind))
      if (!file) return null
      const config: Record<string, string> = {}
      for (const [name, { data }] of Object.entries(file.encryptedFields)) {
        try {
          config[name] = await secrets.decrypt(Uint8Array.from(data))
        } catch (error) {
          log.warn(`Failed to decrypt ${kind}.${name}: ${error}`, source)
        }
      }
      return { ...config, ...file.publicFields }
    },

    saveChannelPrefs: (kind: ChannelKind, prefs: Partial<ChannelPrefsFlags>): Promise<IpcMutationResult> =>
      mutation(() =>
        change(kind, async () => {
          const stored = await read(kind)
          const { verified = stored?.prefs?.verified ?? false, enabled = stored?.prefs?.enabled ?? false } = prefs
          write(kind, { encryptedFields: {}, publicFields: {}, ...stored, kind, prefs: { verified, enabled } })
        }),
      ),

    loadChannelPrefs: async (kind: ChannelKind): Promise<ChannelPrefsFlags | null> =>
      (await change(kind, () => read(kind)))?.prefs ?? null,

    /** With what an older version left: else the credentials would be back after the next start. */
    async clearChannelConfig(kind: ChannelKind): Promise<void> {
      const legacy = legacyFiles[kind]
      await change(kind, async () => {
        for (const path of [pathOf(kind), ...(legacy ? [join(folder, legacy.name)] : [])]) {
          await removeFile(path).catch((error) => log.warn(`${path} could not be deleted: ${error}`, source))
        }
      })
    },
  }
}
