/**
 * Entering and leaving Shared Use while the application runs. The user's data and that of visitors lie apart, and each
 * store asks for the side at every write. So before the side changes all work in flight ends and is stored where it
 * began; afterwards nothing is stored until the window has a new document, which knows the new side.
 */
import { isEphemeralSession } from '../../common/lib/sharedUse/options.ts'
import { verifyDemoPasscode } from '../../common/lib/sharedUse/passcode.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { DemoConfigSaveResult, DemoConfigUpdate } from '../../common/types/sharedUse.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import type { DemoModeConfig } from './demoModeConfig.ts'

export interface DemoModeSwitchDeps {
  /** The machine's settings as they are now, changed in place. */
  settings: LocalSettings
  config: Pick<DemoModeConfig, 'currentDemoConfig' | 'enterDemoMode' | 'leaveDemoMode' | 'saveDemoConfig'>
  /** Cancels what the window has started, and settles when nothing of it runs any more. */
  endWork(): Promise<void>
  /** Lets the writes already called finish, and refuses new ones. */
  holdUserDataWrites(): Promise<void>
  resumeUserDataWrites(): void
  wipeDemoStores(): Promise<void>
  /** The machine settings are the owner's again. */
  forgetVisitorSettings(): void
}

export type DemoModeSwitch = ReturnType<typeof createDemoModeSwitch>

export function createDemoModeSwitch({ settings, config, ...data }: DemoModeSwitchDeps) {
  /** One change after another; the next document waits for the last. */
  let changing: Promise<unknown> = Promise.resolve()
  let isHeld = false

  function inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const result = changing.then(change)
    changing = result.catch(() => {})
    return result
  }

  /** `flip` answers whether the window now needs a new document, and what the caller is told. */
  async function withDataAtRest<Result>(
    flip: () => Promise<[needsDocument: boolean, answer: Result]>,
  ): Promise<Result> {
    const wasEphemeral = isEphemeralSession(settings)
    isHeld = true
    try {
      await data.endWork()
      await data.holdUserDataWrites()
      if (wasEphemeral) data.forgetVisitorSettings()
      const [needsDocument, answer] = await flip()
      if (!needsDocument) resume()
      // The side has changed: whatever can't be wiped, the old document must not store anything on the new one.
      else if (wasEphemeral || isEphemeralSession(settings)) await data.wipeDemoStores().catch(warnOfRest)
      return answer
    } catch (error) {
      resume()
      throw error
    }
  }

  function resume() {
    isHeld = false
    data.resumeUserDataWrites()
  }

  return {
    /**
     * Also for each new visitor, while Shared Use is on: then it only clears what the last one leaves. Without a passcode
     * nobody could leave it again, which only a machine's policy may want.
     */
    enterDemoMode: () =>
      inTurn(async (): Promise<IpcMutationResult> => {
        if (!settings.isDemoModeEnabled && !settings.demoModePasscode) {
          return { success: false, error: 'Shared Use Mode needs an Admin Passcode' }
        }
        return withDataAtRest(async () => {
          const result = settings.isDemoModeEnabled ? { success: true as const } : config.enterDemoMode()
          return [result.success, result]
        })
      }),

    /** Whoever can make the window call this need not know the passcode, so it is asked for here as well. */
    leaveDemoMode: (passcode?: unknown) =>
      inTurn(async (): Promise<IpcMutationResult> => {
        const stored = settings.demoModePasscode
        const isAllowed = !stored || (typeof passcode === 'string' && (await verifyDemoPasscode(passcode, stored)))
        if (!isAllowed) return { success: false, error: 'The Admin Passcode is wrong' }
        return withDataAtRest(async () => {
          const result = config.leaveDemoMode()
          return [result.success, result]
        })
      }),

    saveDemoConfig: (update: DemoConfigUpdate) =>
      inTurn(async (): Promise<DemoConfigSaveResult> => {
        // A policy that is taken back may make way for the user's own Shared Use.
        const mayEnter = update?.isDemoModeEnabled || config.currentDemoConfig().source === 'policy'
        if (settings.isDemoModeEnabled || !mayEnter) return config.saveDemoConfig(update)
        return withDataAtRest(async () => {
          const result = await config.saveDemoConfig(update)
          return [result.success && result.enteredDemoMode, result]
        })
      }),

    /** For whoever tells a new document which side it is on. */
    async currentDemoConfig() {
      await changing
      return config.currentDemoConfig()
    },

    /** The window's document is gone, and with it the last that belonged to the old side. */
    documentGone: () =>
      inTurn(async () => {
        if (!isHeld) return
        await data.endWork()
        resume()
      }),
  }
}

function warnOfRest(error: unknown) {
  log.warn(`Something of a visitor stays: ${error}`, 'demo-mode')
}
