/** The workspace's secrets, and what the user can do with them. Nothing about them is kept on disk for the screens. */
import { useState } from 'react'
import type { VaultState } from '../../../main/core/bridge/vault'
import type { Result } from '../../../main/core/result'
import type { NewSecret, NewValue } from '../../../main/session/vault/input'
import { ask, NO_ANSWER_FROM_APP, useApi } from '../../ui/data'
import { counted, OS } from '../../ui/format'

export type Vault = ReturnType<typeof useVault>

type VaultOperation = 'create' | 'rotate' | 'remove' | 'master' | 'anew'

/**
 * The operations share `run` but report a failure in two ways. `create`, `rotate` and `remove`
 * return the message, so that the caller can show it where the user typed; `beginAnew` and
 * `rotateMasterKey` are bound straight to buttons and put it in `error`.
 */
export function useVault() {
  const [busy, setBusy] = useState<VaultOperation | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  const loaded = useApi<VaultState>('vault.list', () => window.plovin!.vault.list(), [], {
    failure: 'Couldn’t load the vault.',
    keep: false,
  })

  /** Answers why the operation failed, or null. `noticeOf` words the notice after it went well. */
  async function run(
    operation: VaultOperation,
    request: () => Promise<Result<VaultState>>,
    noticeOf: (answer: VaultState) => string,
  ): Promise<string | null> {
    // Marks the operation and takes away the messages of the one before, so that an old success
    // can't stand beside a new failure.
    setBusy(operation)
    setError(null)
    setNotice(null)
    const result = await ask(request, NO_ANSWER_FROM_APP)
    setBusy(null)
    if (!result.ok) {
      // The change may have been made even so, if only its answer was lost.
      loaded.look()
      return result.error.message
    }
    // The answer is the vault after the change, so it replaces the loaded state without another
    // `vault.list`.
    loaded.set(result.data)
    setNotice(noticeOf(result.data))
    return null
  }
  const { vault } = window.plovin!

  return {
    state: loaded.data,
    loading: loaded.loading,
    busy,
    error: error ?? loaded.error,
    notice,
    reload: loaded.reload,
    // `error` falls back to the error of loading, so both are cleared: with one left, the notice
    // would stay after being dismissed.
    clearError() {
      setError(null)
      loaded.clearError()
    },
    clearNotice: () => setNotice(null),
    create: (secret: NewSecret) =>
      run(
        'create',
        () => vault.create(secret),
        () => `${secret.name} was encrypted on ${OS.thisDevice} and saved.`,
      ),
    rotate: (id: string, name: string, value: NewValue) =>
      run(
        'rotate',
        () => vault.rotate(id, value),
        () => `${name} was rotated.`,
      ),
    remove: (id: string, name: string) =>
      run(
        'remove',
        () => vault.remove(id),
        () => `${name} was deleted.`,
      ),
    async beginAnew() {
      // `run` answers null when it went well, so this leaves `error` empty then.
      setError(await run('anew', vault.beginAnew, () => BEGUN_ANEW))
    },
    async rotateMasterKey() {
      // An answer without `rotated` counts as 0 and is worded as having no keys to renew.
      setError(await run('master', vault.rotateMasterKey, ({ rotated = 0 }) => newKeysNotice(rotated)))
    },
  }
}

const BEGUN_ANEW = 'You have a new key. Rotate your secrets from before to give them their values again.'

const newKeysNotice = (rotated: number) =>
  rotated === 0
    ? 'You haven’t set any secret yet: there were no keys to renew.'
    : `New keys for ${counted(rotated, 'secret')} you set.`
