/** Lets other programs on this computer work with the user's projects: whether, on which port, with what token, and which did. */
import { Check, Copy, KeyRound, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { DEFAULT_MCP_PREFS } from '../../../main/core/bridge/mcp-server'
import type { McpActivity } from '../../../main/mcp-support/records'
import { useCopied, useKeychainProblem } from '../../ui/data'
import { when } from '../../ui/format'
import { Button, Field, InlineAlert, Input, List, ListRow, SettingsSection, Toast } from '../../ui/kit'
import { SettingsPage } from '../page'
import { SwitchRow, SwitchRows } from '../switch-row'
import { type ClientConfig, clientConfigs } from './clients'
import styles from './mcp-server.module.css'
import { useMcpServer } from './use-mcp-server'

export function McpServerSettingsScreen() {
  const { status, activity, busy, notice, dismiss, set, renewToken } = useMcpServer()
  const { copiedId, copy } = useCopiedOne()
  const { running, url, token } = status
  const configs = clientConfigs(status)
  const disabled = busy !== null
  const problem = useKeychainProblem()
  return (
    <SettingsPage
      title="MCP server"
      subtitle="Let Cursor, Claude Code, Codex and other tools on this computer talk to Plovin. Approving a stage still needs you in the app."
    >
      <div>
        <SettingsSection
          title="Listener"
          description="Only 127.0.0.1. Off by default. The app must stay open."
        >
          <div className={styles.stack}>
            <SwitchRows>
              <SwitchRow
                title="Listen on this computer"
                description={
                  running && url
                    ? `Listening at ${url}`
                    : status.enabled
                      ? 'On, but not listening. Try another port.'
                      : 'External tools connect here while the app is open.'
                }
                on={status.enabled}
                disabled={disabled}
                onChange={enabled => set({ enabled })}
              />
              <SwitchRow
                title="Allow approvals from MCP"
                description="Each approval still opens a dialog in Plovin. Off: tools can read and start work, but cannot approve a gate."
                on={status.allowApprovals}
                disabled={disabled}
                onChange={allowApprovals => set({ allowApprovals })}
              />
            </SwitchRows>
            <PortField
              stored={status.port}
              current={status.listenPort ?? status.port}
              disabled={disabled}
              onChange={port => set({ port })}
            />
          </div>
        </SettingsSection>
        {running && token && (
          <SettingsSection
            title="Token"
            description="Clients send this as a Bearer token. It never leaves this computer."
          >
            <div className={styles.stack}>
              {problem && (
                <InlineAlert tone="warning" icon={KeyRound}>
                  Each start of Plovin makes a new token, and clients with this one are refused then:{' '}
                  {problem} to keep it. The stdio bridge finds the new one by itself.
                </InlineAlert>
              )}
              <Field label="Bearer token">
                <Input
                  mono
                  readOnly
                  value={token}
                  trailing={
                    <Button
                      variant="ghost"
                      size="sm"
                      icon={copiedId === 'token' ? Check : Copy}
                      aria-label="Copy token"
                      title={copiedId === 'token' ? 'Copied' : 'Copy'}
                      onClick={() => copy('token', token)}
                    />
                  }
                />
              </Field>
              <Button
                icon={RefreshCw}
                loading={busy === 'token'}
                disabled={disabled && busy !== 'token'}
                onClick={renewToken}
                className={styles.renew}
              >
                Regenerate token
              </Button>
            </div>
          </SettingsSection>
        )}
        <SettingsSection
          title="Connect a client"
          description={
            configs.length
              ? 'Paste into the client’s MCP config. The app has to be open.'
              : status.enabled
                ? undefined
                : 'Turn the listener on to copy a config.'
          }
        >
          <div className={styles.stack}>
            {configs.map(config => (
              <Snippet
                key={config.id}
                {...config}
                copied={copiedId === config.id}
                onCopy={() => copy(config.id, config.text)}
              />
            ))}
            {!configs.length && (
              <p className={styles.none}>No client can connect until the server is listening.</p>
            )}
          </div>
        </SettingsSection>
        <SettingsSection
          title="Recent activity"
          description="The last tools/call on this computer. Arguments are not stored."
        >
          {activity.length ? <Activity calls={activity} /> : <p className={styles.none}>Nothing yet.</p>}
        </SettingsSection>
      </div>
      {notice && (
        <Toast tone={notice.tone} onClose={dismiss}>
          {notice.text}
        </Toast>
      )}
    </SettingsPage>
  )
}

/** Where several things can be copied, only the last says that it was. */
function useCopiedOne() {
  const [last, setLast] = useState<string | null>(null)
  const { copied, copy } = useCopied()
  return {
    copiedId: copied ? last : null,
    copy(id: string, text: string) {
      setLast(id)
      void copy(text)
    },
  }
}

interface PortFieldProps {
  stored: number
  current: number
  disabled: boolean
  onChange: (port: number) => Promise<unknown>
}

/** What was typed counts once the field is left. */
function PortField({ stored, current, disabled, onChange }: PortFieldProps) {
  const [typed, setTyped] = useState<string | null>(null)
  async function save() {
    const port = Number(typed ?? stored)
    if (Number.isInteger(port) && port >= 1 && port <= 65_535 && port !== stored) await onChange(port)
    setTyped(null)
  }
  return (
    <Field label="Port" hint={`Default ${DEFAULT_MCP_PREFS.port}`} className={styles.port}>
      <Input
        mono
        inputMode="numeric"
        value={typed ?? current}
        disabled={disabled}
        onChange={event => setTyped(event.target.value)}
        onBlur={save}
        onKeyDown={event => event.key === 'Enter' && event.currentTarget.blur()}
      />
    </Field>
  )
}

interface SnippetProps extends Omit<ClientConfig, 'id'> {
  copied: boolean
  onCopy: () => void
}

const Snippet = ({ label, text, copied, onCopy }: SnippetProps) => (
  <section aria-label={label}>
    <div className={styles.snippetHead}>
      <h3 className={styles.snippetTitle}>{label}</h3>
      <Button variant="ghost" size="sm" icon={copied ? Check : Copy} onClick={onCopy}>
        {copied ? 'Copied' : 'Copy'}
      </Button>
    </div>
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long line is read by scrolling, also with the keyboard */}
    <pre tabIndex={0} className={styles.snippet}>
      {text}
    </pre>
  </section>
)

const OUTCOME = { ok: 'OK', denied: 'Denied', error: 'Error' } as const
const OUTCOME_TONE = { ok: undefined, denied: 'warning', error: 'danger' } as const

const Activity = ({ calls }: { calls: McpActivity[] }) => (
  <List aria-label="Recent activity" inset={12} className={styles.calls}>
    {calls.map(({ at, tool, client, outcome }, index) => (
      <ListRow
        // biome-ignore lint/suspicious/noArrayIndexKey: two calls may be the same in all that is known of them
        key={`${at} ${index}`}
        name={`${tool} · ${client}`}
        detail={OUTCOME[outcome]}
        detailTone={OUTCOME_TONE[outcome]}
        time={when(at)}
      />
    ))}
  </List>
)
