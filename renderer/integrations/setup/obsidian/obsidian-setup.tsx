/** The panel for Obsidian: agents read the user’s vault through a plugin in Obsidian, which needs an API key. */
import { Puzzle } from 'lucide-react'
import { useState } from 'react'
import type { ConnectorApp, ConnectorStatus, ObsidianAccess } from '../../../../common/connections'
import { counted, OS } from '../../../ui/format'
import { isUsable } from '../mcp/words'
import type { McpPanelProps } from '../panel'
import {
  BreakableText,
  ChangeLink,
  CheckAgain,
  ConnectButton,
  connectStep,
  DownloadApp,
  ExternalLink,
  Note,
  OpenApp,
  Step,
  type StepState,
  Steps,
  type StepWords,
  withoutScheme,
} from '../pieces'
import { ExportForm } from './export-form'
import { KeyForm } from './key-form'
import { PLUGIN, PLUGIN_PAGE } from './words'

/**
 * Combines five progress steps with one thing to do below them: the key form while a key is asked
 * for, otherwise NextAction. Renders nothing unless the status carries both the Obsidian facts and
 * the application facts, since each step is worked out from them. The key form can be closed only
 * when the user opened it and a saved key has no error; a form that opened by itself stays until a
 * key is accepted.
 */
export function ObsidianSetup(props: McpPanelProps) {
  const { connected, tool, status } = props
  const [isEditing, setIsEditing] = useState(false)
  const { obsidian: access, app } = status
  if (!access || !app) return null

  const { key, keyError, plugin } = access
  const ready = isUsable(status)
  // An error from an earlier check doesn't count while a new check runs, so the form doesn't open
  // on a result that may be about to change.
  const isKeyRefused = keyError !== null && !tool.checking
  // A key is of use only once the plugin serves MCP, so that comes first. With mcp true and no
  // key, the form opens by itself; with plugin null it stays shut even while isEditing is true,
  // and NextAction leads to the plugin instead.
  const asksForKey = plugin?.mcp && (isEditing || !key || isKeyRefused)
  const close = () => setIsEditing(false)

  return (
    <>
      <Steps>
        <Step n={1} {...appStep(app)} />
        <Step n={2} {...openStep(app, access)} />
        <Step n={3} {...pluginStep(app, access, status.serverUrl)} />
        <Step n={4} {...keyStep(status, access)} />
        <Step
          n={5}
          {...connectStep({ ...props, ready })}
          detail={
            connected
              ? 'Stages that list Obsidian in their template read the vault.'
              : `Then add it to a template’s ${props.stagesLabel}: stages that list Obsidian read the vault.`
          }
        />
      </Steps>
      {asksForKey ? (
        <KeyForm
          saved={key}
          tool={tool}
          onClose={isEditing && key && !keyError ? close : undefined}
          onSaved={close}
        />
      ) : (
        <NextAction {...props} app={app} access={access} />
      )}
      {ready && !asksForKey && (
        <ChangeLink tool={tool} onClick={() => setIsEditing(true)}>
          Change the API key
        </ChangeLink>
      )}
      {key && !keyError && <ExportForm saved={access.export} tool={tool} />}
    </>
  )
}

interface NextActionProps extends McpPanelProps {
  app: ConnectorApp
  access: ObsidianAccess
}

/**
 * The order of the checks matters, because each one assumes that those before it passed:
 * installed, running, plugin serving MCP, usable, connected. With the application installed but
 * closed, for example, the button opens it, whatever is known of the plugin.
 */
function NextAction({ name, connected, tool, status, app, access }: NextActionProps) {
  if (!app.installed) return <DownloadApp app={app} />
  if (!app.running) return <OpenApp tool={tool} label={`Open ${app.name}`} awaited={app.name} />
  if (!access.plugin?.mcp) {
    return (
      <>
        <OpenApp tool={tool} label="Show the plugin in Obsidian" awaited="the plugin" icon={Puzzle} />
        <Note>
          <p>Obsidian asks to turn on community plugins first if they’re off.</p>
          <ExternalLink marked href={PLUGIN_PAGE}>
            About the plugin
          </ExternalLink>
        </Note>
      </>
    )
  }
  // Here a key is saved and the plugin serves MCP, or the panel would show the key form in place
  // of this. What is left can't be mended by a button of its own, so the user checks again.
  if (!isUsable(status)) return <CheckAgain tool={tool} />
  return !connected && <ConnectButton name={name} tool={tool} />
}

/** "Obsidian 1.8" */
const withVersion = (name: string, version: string | null) => [name, version].filter(Boolean).join(' ')

/**
 * A known path replaces the sentence on why the plugin is needed. A null version drops out of the
 * title, which is then the bare name.
 */
const appStep = ({ name, installed, version, path }: ConnectorApp): StepWords => ({
  state: installed ? 'done' : 'todo',
  title: installed ? withVersion(name, version) : `${name} isn’t installed on ${OS.thisDevice}`,
  detail: path ? (
    <BreakableText text={path} />
  ) : (
    `Plovin reads your notes through ${PLUGIN}, a plugin that serves MCP from inside ${name}.`
  ),
})

const openStep = ({ name, installed, running }: ConnectorApp, { vaults }: ObsidianAccess): StepWords => ({
  state: openState(installed, running),
  title: running ? `${name} is open` : `Open ${name}`,
  // Which vaults are open can only be found out on macOS.
  detail: running && OS.family === 'mac' && <Vaults paths={vaults} />,
})

/**
 * A missing installation outranks everything: the step is blocked even if running were true.
 */
function openState(installed: boolean, running: boolean): StepState {
  if (!installed) return 'blocked'
  return running ? 'done' : 'todo'
}

function Vaults({ paths }: { paths: string[] }) {
  // Shows the last folder of each path: "/Users/me/Notes/" becomes "Notes", as empty parts are
  // dropped. A path with no parts, such as "/", is shown whole.
  const names = paths.map(path => path.split('/').filter(Boolean).at(-1) ?? path)
  if (!names.length) return 'No vault open.'
  if (names.length === 1) {
    return (
      <>
        Vault <code>{names[0]}</code>
      </>
    )
  }
  return (
    <>
      Vaults <code>{names.join(', ')}</code>. Plovin reads the one where {PLUGIN} runs.
    </>
  )
}

/**
 * With no plugin found, the step waits for Obsidian to be open before it asks for anything. A
 * plugin that was found but doesn't serve MCP gets a warning instead of "done", which also keeps
 * the key step blocked.
 */
function pluginStep({ name, running }: ConnectorApp, { plugin }: ObsidianAccess, url: string): StepWords {
  if (!plugin) {
    return {
      state: running ? 'todo' : 'blocked',
      title: `Turn on ${PLUGIN}`,
      detail: running
        ? `In Obsidian: Settings → Community plugins → Browse, search “${PLUGIN}”, then Install and Enable it in the vault Plovin should read.`
        : `The plugin serves the vault’s MCP server while ${name} is open.`,
    }
  }
  return {
    state: plugin.mcp ? 'done' : 'warn',
    title: withVersion(PLUGIN, plugin.version),
    detail: plugin.mcp ? (
      <BreakableText text={withoutScheme(url)} />
    ) : (
      <Note tone="warning">
        This version doesn’t serve MCP yet. Update it (Community plugins → Check for updates).
      </Note>
    ),
  }
}

function keyStep(status: ConnectorStatus, { key, keyError, plugin, entries }: ObsidianAccess): StepWords {
  if (!key || !plugin?.mcp) {
    return {
      state: plugin?.mcp ? 'todo' : 'blocked',
      title: 'Paste the plugin’s API key',
      detail: `Settings → ${PLUGIN} → API Key. It stays encrypted ${OS.inKeychain}.`,
    }
  }
  // A refused key is told before a general error of the status, as only one of them is shown.
  const problem = keyError ?? status.error
  if (problem) {
    return {
      state: 'warn',
      title: 'The API key needs attention',
      detail: <Note tone="warning">{problem}</Note>,
    }
  }
  // A key without a problem can still be unproven, so the title says "saved" until the status is
  // usable. The count is compared with null so that an empty vault, with 0 entries, still gets its
  // line.
  return {
    state: isUsable(status) ? 'done' : 'todo',
    title: isUsable(status) ? 'API key works' : 'API key saved',
    detail: (
      <>
        {entries !== null && <p>{counted(entries, 'item')} at the vault root</p>}
        <p>Stages only read: Plovin blocks writing, moving, deleting and Obsidian commands.</p>
      </>
    ),
  }
}
