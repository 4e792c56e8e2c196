/** Asks for the OAuth app that GitHub is connected through, and says how to get one. It is the user’s own. */
import { type FormEvent, useState } from 'react'
import type { GitHubApp } from '../../../main/git/github/oauth-app'
import { ExternalLink } from '../../integrations/setup/pieces'
import { useAction, useApi } from '../../ui/data'
import { OS } from '../../ui/format'
import { Button, TextEntry } from '../../ui/kit'
import styles from './github-app.module.css'

/** `app` is null until it is loaded. */
export const useGitHubApp = (): { app: GitHubApp | null; reload: () => void } => {
  // `reload` asks for the app again. ConnectPanel uses it after a save, to learn of the new client
  // ID.
  const { data: app, reload } = useApi('repos.githubApp', () => window.plovin!.repos.githubApp())
  return { app, reload }
}

interface GitHubAppFormProps {
  app: GitHubApp
  /** The client ID is saved, and used from now on. */
  onSaved: () => void
  /**
   * Without it there is no Cancel button. ConnectPanel leaves it out when no client ID exists yet,
   * as there is nothing to go back to.
   */
  onCancel?: () => void
}

export function GitHubAppForm({ app, onSaved, onCancel }: GitHubAppFormProps) {
  // Only the starting value: the current client ID when it is being changed, otherwise empty. A
  // later reload of `app` doesn't overwrite what the user has typed.
  const [clientId, setClientId] = useState(app.clientId ?? '')
  const { busy, error, run } = useAction<'save'>()

  async function save(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // Holds for every way of submitting, not just the button: a blank ID isn't saved, and a second
    // save can't begin during the first.
    if (!clientId.trim() || busy) return
    const saved = await run(
      'save',
      () => window.plovin!.repos.setGithubClientId(clientId),
      'Couldn’t keep the client ID.',
    )
    // After a failure the form stays open with the typed text, and `error` shows the reason at the
    // field.
    if (saved.ok) onSaved()
  }

  return (
    <form noValidate aria-label="GitHub app" className={styles.form} onSubmit={save}>
      <p>Plovin signs in to GitHub through an OAuth app of yours. Making one takes a minute, once.</p>
      <ol className={styles.steps}>
        <li>
          Open{' '}
          <ExternalLink marked href={app.registerUrl}>
            New OAuth app
          </ExternalLink>{' '}
          on GitHub. Any name, homepage and callback address will do.
        </li>
        <li>
          Tick <em>Enable Device Flow</em> and register it.
        </li>
        <li>Copy its client ID. No secret is needed.</li>
      </ol>
      <TextEntry
        label="Client ID"
        hint={`Kept on ${OS.thisDevice}`}
        error={error}
        autoFocus
        placeholder="Ov23liAbCdEfGhIjKlMn"
        value={clientId}
        onChange={setClientId}
      />
      <div className={styles.buttons}>
        <Button type="submit" variant="primary" loading={busy !== null} disabled={!clientId.trim()}>
          Save and connect
        </Button>
        {onCancel && (
          <Button variant="ghost" onClick={onCancel}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  )
}
