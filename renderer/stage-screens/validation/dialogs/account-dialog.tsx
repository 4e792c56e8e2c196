/** Asks for the test account that scenarios sign in with. Once it is saved, the validation runs again. */
import { useState } from 'react'
import { useKeepsSecrets } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { Field, Input } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import type { LoadedStage09 } from '../use-stage09'

interface AccountDialogProps {
  handle: LoadedStage09
  onClose: () => void
}

export function AccountDialog({ handle, onClose }: AccountDialogProps) {
  const { target, testAccount } = handle.state
  // Starts with the saved name, so that it can be corrected. This is only the initial value: a
  // later change of the state doesn't overwrite what is being typed.
  const [username, setUsername] = useState(testAccount.username ?? '')
  // Starts empty even if an account is saved, so changing just the name means typing the password
  // again.
  const [password, setPassword] = useState('')
  const canKeepSecrets = useKeepsSecrets()

  async function save() {
    // The name loses its outer spaces, but the password is sent exactly as typed, since a space
    // can belong to it.
    const refusal = await handle.saveTestAccount({ username: username.trim(), password })
    // Runs only after the account is saved, because the signed-in scenarios need it. The start
    // isn't awaited, so the dialog doesn't stay open for it. A refusal goes back to the dialog
    // instead, and no run begins.
    if (!refusal) void handle.start()
    return refusal
  }

  // Only a typed password counts as unsaved input; a changed name alone doesn't.
  return (
    <ActionDialog
      title="Test account for the validation"
      subtitle={`Plovin signs in with it on ${target.host ?? 'the test environment'} before the signed-in scenarios. Use an account made for testing, without two-step verification.`}
      width={520}
      labels={['Save and re-run', 'Saving…']}
      disabled={!username.trim() || !password || !canKeepSecrets}
      unsaved={password !== ''}
      run={save}
      onClose={onClose}
    >
      <KeychainNeeded />
      <Field label="Username or email">
        <Input
          autoFocus
          autoComplete="off"
          spellCheck={false}
          value={username}
          onChange={event => setUsername(event.target.value)}
        />
      </Field>
      <Field
        label="Password"
        note={`Kept encrypted on ${OS.thisDevice} (${OS.keychain}). The password goes to the browser only: never to the coding agent, the run’s log or the traces.`}
      >
        <Input
          type="password"
          autoComplete="new-password"
          value={password}
          onChange={event => setPassword(event.target.value)}
        />
      </Field>
    </ActionDialog>
  )
}
