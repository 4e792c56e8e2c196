/** The settings of the application's MCP server, through which other programs on this computer work with projects. */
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
import { type McpServer, useMcpServer } from './use-mcp-server'

/**
 * Holds the server's state and the clipboard's for the whole page and hands them down, so that a
 * change made in one section shows in the others and a copy in one resets the copy buttons
 * elsewhere. The token section exists only while the server runs and has a token.
 */
export function McpServerSettingsScreen() {
  const server = useMcpServer()
  const { status, activity, notice, dismiss } = server
  const clipboard = useLastCopied()
  // Asked for before there is a token, so that the warning beside the token doesn't appear later than the token.
  const keychainProblem = useKeychainProblem()
  return (
    <SettingsPage
      title="MCP server"
      subtitle="Let Cursor, Claude Code, Codex and other tools on this computer talk to Plovin. Approving a stage still needs you in the app."
    >
      <div>
        <ListenerSection server={server} />
        {status.running && status.token && (
          <TokenSection
            server={server}
            token={status.token}
            keychainProblem={keychainProblem}
            clipboard={clipboard}
          />
        )}
        <ClientsSection server={server} clipboard={clipboard} />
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

function ListenerSection({ server: { status, busy, set } }: { server: McpServer }) {
  // Any work in progress locks both switches and the port, a token renewal included, so that no
  // second change starts from here before the first has ended.
  const isBusy = busy !== null
  return (
    <SettingsSection title="Listener" description="Only 127.0.0.1. Off by default. The app must stay open.">
      <div className={styles.stack}>
        <SwitchRows>
          <SwitchRow
            title="Listen on this computer"
            description={listenerText(status)}
            on={status.enabled}
            disabled={isBusy}
            onChange={enabled => set({ enabled })}
          />
          <SwitchRow
            title="Allow approvals from MCP"
            description="Each approval still opens a dialog in Plovin. Off: tools can read and start work, but cannot approve a gate."
            on={status.allowApprovals}
            disabled={isBusy}
            onChange={allowApprovals => set({ allowApprovals })}
          />
        </SwitchRows>
        <PortField
          savedPort={status.port}
          currentPort={status.listenPort ?? status.port}
          disabled={isBusy}
          onChange={port => set({ port })}
        />
      </div>
    </SettingsSection>
  )
}

/**
 * The order matters: an address is shown only for a running server, then comes the case of one
 * that is switched on but doesn't run, and the rest is off.
 */
function listenerText({ running, url, enabled }: McpServer['status']): string {
  if (running && url) return `Listening at ${url}`
  if (enabled) return 'On, but not listening. Try another port.'
  return 'External tools connect here while the app is open.'
}

interface PortFieldProps {
  /**
   * What a typed port is compared with. It can differ from the shown one when the server listens
   * elsewhere.
   */
  savedPort: number
  /** The port that the server listens on, or the saved one while it doesn't run. */
  currentPort: number
  disabled: boolean
  /**
   * Its promise is awaited before the typed text is dropped, so it should settle only once the new
   * state is known.
   */
  onChange: (port: number) => Promise<unknown>
}

/** Saves what was typed when the user leaves the field. */
function PortField({ savedPort, currentPort, disabled, onChange }: PortFieldProps) {
  // Null means that the user hasn't typed since the last save, and the field then follows
  // `currentPort`. An empty string is typed text, so the field can be cleared without the old port
  // jumping back in.
  const [typed, setTyped] = useState<string | null>(null)
  async function save() {
    // Leaving an untouched field yields the saved port, which is not sent again. Emptied text
    // becomes 0, letters become NaN and 80.5 isn't an integer, so all three fail the check below.
    const port = Number(typed ?? savedPort)
    const isPort = Number.isInteger(port) && port >= 1 && port <= 65_535
    // Text that is no port is dropped without a message, and the saved port isn't sent, so merely
    // passing through the field changes nothing.
    if (isPort && port !== savedPort) await onChange(port)
    // Comes after the wait: cleared earlier, the field would flash the old port while the change
    // is under way. Afterwards it shows what the status holds, whether or not the typed port was
    // accepted.
    setTyped(null)
  }
  // Enter only takes the focus away, which triggers the save on blur. Saving on the key as well
  // would send the same port twice.
  return (
    <Field label="Port" hint={`Default ${DEFAULT_MCP_PREFS.port}`} className={styles.port}>
      <Input
        mono
        inputMode="numeric"
        value={typed ?? currentPort}
        disabled={disabled}
        onChange={event => setTyped(event.target.value)}
        onBlur={save}
        onKeyDown={event => event.key === 'Enter' && event.currentTarget.blur()}
      />
    </Field>
  )
}

interface TokenSectionProps {
  server: McpServer
  token: string
  /** Why the token can't be kept, and what helps. Null while nothing is known to be wrong. */
  keychainProblem: string | null
  clipboard: Clipboard
}

function TokenSection(props: TokenSectionProps) {
  const { server, token, keychainProblem, clipboard } = props
  // While the token itself is renewed the button shows its loading state, and it is disabled only
  // for other work. Both come from `busy`, which names the work or is null.
  const { busy, renewToken } = server
  // The id 'token' shares one namespace with the ids of the client configs, so no config may use
  // it, or both buttons would say “Copied”.
  const isCopied = clipboard.copiedId === 'token'

  return (
    <SettingsSection
      title="Token"
      description="Clients send this as a Bearer token. It never leaves this computer."
    >
      <div className={styles.stack}>
        {keychainProblem && (
          <InlineAlert tone="warning" icon={KeyRound}>
            Each start of Plovin makes a new token, and clients with this one are refused then:{' '}
            {keychainProblem} to keep it. The stdio bridge finds the new one by itself.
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
                icon={isCopied ? Check : Copy}
                aria-label="Copy token"
                title={isCopied ? 'Copied' : 'Copy'}
                onClick={() => clipboard.copy('token', token)}
              />
            }
          />
        </Field>
        <Button
          icon={RefreshCw}
          loading={busy === 'token'}
          disabled={busy !== null && busy !== 'token'}
          onClick={renewToken}
          className={styles.renew}
        >
          Regenerate token
        </Button>
      </div>
    </SettingsSection>
  )
}

function ClientsSection({ server: { status }, clipboard }: { server: McpServer; clipboard: Clipboard }) {
  // Derived at each render and stored nowhere, so a new token or port reaches all snippets at
  // once. The list is empty without an address or a token, and the texts below depend on that.
  const configs = clientConfigs(status)
  return (
    <SettingsSection title="Connect a client" description={clientsText(configs.length > 0, status.enabled)}>
      <div className={styles.stack}>
        {configs.map(config => (
          <Snippet
            key={config.id}
            {...config}
            copied={clipboard.copiedId === config.id}
            onCopy={() => clipboard.copy(config.id, config.text)}
          />
        ))}
        {!configs.length && (
          <p className={styles.none}>No client can connect until the server is listening.</p>
        )}
      </div>
    </SettingsSection>
  )
}

/**
 * Three cases: configs to paste, a listener that is off and can be turned on, and one that is on
 * without configs. The last gets no description, since advice to turn it on would be wrong.
 */
function clientsText(hasConfigs: boolean, isEnabled: boolean) {
  if (hasConfigs) return 'Paste into the client’s MCP config. The app has to be open.'
  return isEnabled ? undefined : 'Turn the listener on to copy a config.'
}

type Clipboard = ReturnType<typeof useLastCopied>

/** The page has several copy buttons. Only the one that was used last says “Copied”. */
function useLastCopied() {
  // Never cleared. Whether it still counts is decided by `copied`, so an old id does no harm once
  // that is false.
  const [lastId, setLastId] = useState<string | null>(null)
  const { copied, copy } = useCopied()
  return {
    copiedId: copied ? lastId : null,
    // The id is set without waiting for the clipboard. If an earlier copy is still marked as
    // copied, the mark moves to the new button at once.
    copy(id: string, text: string) {
      setLastId(id)
      void copy(text)
    },
  }
}

/**
 * The id stays with the parent, which needs it as the list key and for the clipboard. A snippet
 * learns only whether it was the last one copied.
 */
interface SnippetProps extends Omit<ClientConfig, 'id'> {
  copied: boolean
  onCopy: () => void
}

/**
 * The label turns the section into a named region, which tells apart the copy buttons that all
 * have the same text.
 */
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
/**
 * An undefined tone leaves a successful call unmarked, so only denied and failed calls stand out.
 */
const OUTCOME_TONE = { ok: undefined, denied: 'warning', error: 'danger' } as const

/**
 * Rows keep the order in which the calls arrive, as nothing is sorted here.
 */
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
