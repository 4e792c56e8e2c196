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
  const { step, error, connect } = useConnection(provider, onConnected)
  const code = step === 'starting' ? null : step
  const { app, reload } = useGitHubApp()
  const [changing, setChanging] = useState(false)
  const asksApp = provider === 'github' && app !== null && (changing || !app.clientId)
  const canChange = provider === 'github' && app?.clientId && !app.fixed
  return (
    <section className={styles.connect}>
      <h3 className={styles.connectTitle}>Connect {label}</h3>
      {!asksApp && (
        <p className={styles.text}>
          Authorize Plovin in your browser — no password or token to paste. It asks for read and write access
          to all your repositories and their workflows, and to see your organizations. You can revoke it
          anytime.
        </p>
      )}
      {code ? (
        <>
          <p className={styles.text}>
            Enter this code at{' '}
            <a href={code.verificationUri} target="_blank" rel="noreferrer" className={styles.link}>
              {code.verificationUri.replace(/^\w+:\/\//, '')}
            </a>{' '}
            (opened in your browser):
          </p>
          <code className={styles.code}>{code.userCode}</code>
          <Loading>Waiting for you to authorize…</Loading>
        </>
      ) : asksApp ? (
        <GitHubAppForm
          app={app}
          onSaved={() => {
            setChanging(false)
            reload()
            void connect()
          }}
          onCancel={changing ? () => setChanging(false) : undefined}
        />
      ) : (
        <div className={styles.connectButtons}>
          <Button variant="primary" loading={step === 'starting'} onClick={connect}>
            {step === 'starting' ? 'Starting…' : `Authorize ${label}`}
          </Button>
          {canChange && (
            <Button variant="ghost" disabled={step === 'starting'} onClick={() => setChanging(true)}>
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

const FAILURE = 'Couldn’t connect. Try again.'

/** Who leaves the panel has changed their mind: nothing goes on waiting for the code. */
function useConnection(provider: Provider, onConnected: () => void) {
  const [step, setStep] = useState<null | 'starting' | DeviceCode>(null)
  const [error, setError] = useState<string | null>(null)
  const waiting = useRef(false)

  useEffect(
    () => () => {
      if (waiting.current) cancel(provider)
      waiting.current = false
    },
    [provider],
  )

  function end(failure?: string) {
    waiting.current = false
    setStep(null)
    if (failure) setError(failure)
    else onConnected()
  }

  async function connect() {
    waiting.current = true
    setStep('starting')
    setError(null)
    const started = await ask(() => window.plovin!.mcp.startConnect(provider), FAILURE)
    // What has begun only now wasn't there yet to be canceled.
    if (!waiting.current) return cancel(provider)
    if (!started.ok) return end(started.error.message)
    if (started.data.reused) return end()

    setStep(started.data)
    const finished = await ask(() => window.plovin!.mcp.finishConnect(provider), FAILURE)
    if (finished.ok) notifyIntegrationsChanged()
    if (waiting.current) end(finished.ok ? undefined : finished.error.message)
  }

  return { step, error, connect }
}

const cancel = (provider: Provider) => {
  window.plovin!.mcp.cancelConnect(provider).catch(() => {})
}
