/** The form for the address of the user's own git server. */
import { KeyRound } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { OS } from '../../ui/format'
import { Button, Field, Input } from '../../ui/kit'
import styles from './repositories.module.css'
import type { Repos } from './use-repos'

/**
 * Collects host, user and port as text and hands them to `setupSsh` when the form is submitted. It
 * doesn't close itself after success: the SSH row stops rendering it once the status says that a
 * server is configured. A failure shows up in the shared `repos.error`, and the form stays with
 * what was typed.
 */
export function SshForm({ repos, onCancel }: { repos: Repos; onCancel: () => void }) {
  const [host, setHost] = useState('')
  const [user, setUser] = useState('git')
  // Kept as text, so that the field can be empty. Its change handler drops everything but digits:
  // "22a" becomes "22".
  const [port, setPort] = useState('')
  const isSaving = repos.busy === 'ssh_setup'

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    // The button isn't disabled for other operations, so this check keeps a second one from
    // starting while `busy` names the first.
    if (host.trim() && repos.busy === null) {
      // "2222" is sent as the number 2222, an empty port as null.
      void repos.setupSsh({ host, user, port: port ? Number(port) : null })
    }
  }

  return (
    <form className={styles.panel} onSubmit={submit}>
      <div className={styles.server}>
        <Field label="Host">
          <Input
            mono
            autoFocus
            spellCheck={false}
            placeholder="git.example.com"
            value={host}
            onChange={event => setHost(event.target.value)}
          />
        </Field>
        <Field label="User">
          <Input
            mono
            spellCheck={false}
            placeholder="git"
            value={user}
            onChange={event => setUser(event.target.value)}
          />
        </Field>
        <Field label="Port">
          <Input
            mono
            inputMode="numeric"
            placeholder="22"
            value={port}
            onChange={event => setPort(event.target.value.replace(/\D/g, ''))}
          />
        </Field>
      </div>
      <p className={styles.note}>
        Plovin generates an ed25519 deploy key on {OS.thisDevice}. You add its public key to the server, and
        git uses only that key (never your ~/.ssh).
      </p>
      <div className={styles.buttons}>
        <Button type="submit" variant="primary" icon={KeyRound} loading={isSaving} disabled={!host.trim()}>
          Generate deploy key
        </Button>
        <Button variant="ghost" disabled={isSaving} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </form>
  )
}
