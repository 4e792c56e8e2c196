/** Connects a repository provider: the user enters a code in the browser, and the panel waits for it. */
import { useEffect, useRef, useState } from 'react'
import { notifyIntegrationsChanged } from '../../integrations/catalog'
import { ask } from '../../ui/data'
import { Button, InlineAlert, Loading } from '../../ui/kit'
import { GitHubAppForm, useGitHubApp } from './github-app'
import styles from './import.module.css'
import type { Provider } from './sources'

interface ConnectPanelProps {
  provider: Provider
  label: string
  onConnected: () => void
}

export function ConnectPanel({ provider, label, onConnected }: ConnectPanelProps) {
  // `step` drives what is shown: null shows the button or the app form, 'starting' the busy
  // button, and a device code the instructions.
  const { step, error, connect } = useConnection(provider, onConnected)
  const isStarting = step === 'starting'
  // Null both before the start and during it, so the code below only has to tell "there is a code"
  // from "there is none".
  const code = isStarting ? null : step

  // GitHub is connected through an OAuth app of the user's, whose client ID has to be known first.
  const { app, reload } = useGitHubApp()
  const [isChangingApp, setChangingApp] = useState(false)
  // The form needs a loaded `app`, so it stays away while that is null. After loading it shows
  // when there is no client ID yet, or when the user asked to change the one there is.
  const needsApp = provider === 'github' && app !== null && (isChangingApp || !app.clientId)
  // A client ID that is marked as fixed can't be replaced here, so the button for that is left
  // out.
  const canChangeApp = provider === 'github' && Boolean(app?.clientId) && !app?.fixed

  return (
    <section className={styles.connect}>
      <h3 className={styles.connectTitle}>Connect {label}</h3>
      {!needsApp && (
        <p className={styles.text}>
          Authorize Plovin in your browser — no password or token to paste. It asks for read and write access
          to all your repositories and their workflows, and to see your organizations. You can revoke it
          anytime.
        </p>
      )}
      {code && <CodeToEnter {...code} />}
      {!code && needsApp && (
        <GitHubAppForm
          app={app}
          onSaved={() => {
            // The form is closed before connecting, so that a failure leads back to the Authorize
            // button. `connect` doesn't wait for the reload, which only refreshes what this panel
            // knows of the app.
            setChangingApp(false)
            reload()
            void connect()
          }}
          onCancel={isChangingApp ? () => setChangingApp(false) : undefined}
        />
      )}
      {!code && !needsApp && (
        <div className={styles.connectButtons}>
          <Button variant="primary" loading={isStarting} onClick={connect}>
            {isStarting ? 'Starting…' : `Authorize ${label}`}
          </Button>
          {canChangeApp && (
            <Button variant="ghost" disabled={isStarting} onClick={() => setChangingApp(true)}>
              Change client ID
            </Button>
          )}
        </div>
      )}
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </section>
  )
}

interface DeviceCode {
  userCode: string
  verificationUri: string
}

const CodeToEnter = ({ userCode, verificationUri }: DeviceCode) => (
  <>
    <p className={styles.text}>
      Enter this code at{' '}
      <a href={verificationUri} target="_blank" rel="noreferrer" className={styles.link}>
        {verificationUri.replace(/^\w+:\/\//, '')}
      </a>{' '}
      (opened in your browser):
    </p>
    <code className={styles.code}>{userCode}</code>
    <Loading>Waiting for you to authorize…</Loading>
  </>
)

const FAILURE = 'Couldn’t connect. Try again.'

/** Connects the provider. When the user leaves the panel before that is done, it is canceled. */
function useConnection(provider: Provider, onConnected: () => void) {
  // Null before the start, and the code while the user has to enter it.
  const [step, setStep] = useState<null | 'starting' | DeviceCode>(null)
  const [error, setError] = useState<string | null>(null)
  // A ref and not state, because `connect` reads it after its awaits and the cleanup reads it on
  // leaving. Both would see an outdated value if it came from the render that created them.
  const isConnecting = useRef(false)

  useEffect(() => {
    return () => {
      // Only a connection under way is canceled. After `finish` the flag is false, and leaving
      // sends nothing.
      if (isConnecting.current) cancel(provider)
      // Tells a `connect` that is still waiting for its answer that nobody is here to see it.
      isConnecting.current = false
    }
  }, [provider])

  function finish(failure?: string) {
    // Cleared before `onConnected`, which may make the parent remove this panel. The cleanup would
    // otherwise cancel a connection that has just been made.
    isConnecting.current = false
    setStep(null)
    if (failure) setError(failure)
    else onConnected()
  }

  async function connect() {
    isConnecting.current = true
    setStep('starting')
    setError(null)
    const started = await ask(() => window.plovin!.mcp.startConnect(provider), FAILURE)
    // The user has left meanwhile. What was canceled then hadn't begun yet.
    if (!isConnecting.current) return cancel(provider)
    if (!started.ok) return finish(started.error.message)
    // Nothing has to be entered in this case, so the code step and `finishConnect` are skipped.
    if (started.data.reused) return finish()

    setStep(started.data)
    const finished = await ask(() => window.plovin!.mcp.finishConnect(provider), FAILURE)
    // Announced even when the user has left meanwhile, since the provider is connected all the
    // same. Only the panel's own state depends on the check below.
    if (finished.ok) notifyIntegrationsChanged()
    if (isConnecting.current) finish(finished.ok ? undefined : finished.error.message)
  }

  return { step, error, connect }
}

const cancel = (provider: Provider) => {
  // Nobody waits for this call, so a failure is swallowed here rather than surfacing as an
  // unhandled rejection.
  window.plovin!.mcp.cancelConnect(provider).catch(() => {})
}
