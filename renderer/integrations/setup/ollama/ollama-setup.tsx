/** The panel for Ollama, which serves open models to OpenCode: its server, a model, and when OpenCode uses it. */
import { Server } from 'lucide-react'
import { useState } from 'react'
import type { ConnectorApp, OllamaAccess } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import { ProviderChoice } from '../mcp/provider-choice'
import type { McpPanelProps } from '../panel'
import {
  BreakableText,
  ChangeLink,
  connectStep,
  Note,
  Step,
  Steps,
  type StepWords,
  withoutScheme,
} from '../pieces'
import { ContextNote, PULL_HINT } from './hints'
import { OllamaModelPicker } from './model-picker'
import { OllamaNextAction } from './next-action'
import { OllamaServerForm } from './server-form'

/**
 * Shows three steps, then the next action, the server form or the link to it, and the choices that
 * depend on a saved server. Renders nothing if the status has no Ollama facts. The next action
 * gives way while the user edits the server, but stays beside a form that opened by itself, so
 * checking again remains possible.
 */
export function OllamaSetup(props: McpPanelProps) {
  const { name, connected, tool, status } = props
  const [isEditing, setIsEditing] = useState(false)
  const access = status.ollama
  if (!access) return null
  const { url, saved, local, reachable, effective, models } = access
  const busy = tool.busy !== null
  // The form opens by itself if no address was saved and none answers. It then has no way to
  // close, as onClose is passed only while editing.
  const asksForServer = isEditing || (!saved && !reachable)

  const close = () => setIsEditing(false)
  // Shared by the model picker and the provider choice, which each send just the field that
  // changed. A refused change leaves the panel as it is.
  const save = async (input: object) => {
    if (await tool.configure(input)) close()
  }
  // A server that answered without being saved has its address stored first, and the test runs
  // only if that worked. With saved true, the address isn't sent again.
  const connect = async () => {
    if (saved || (await tool.configure({ url }))) void tool.test()
  }
  return (
    <>
      <Steps>
        <Step n={1} {...serverStep(access, status.app)} />
        <Step n={2} {...modelStep(access)} />
        <Step
          n={3}
          {...connectStep({ ...props, ready: reachable && effective !== null })}
          detail={
            connected
              ? 'OpenCode’s turns run on Ollama as the provider choice below says, without Plovin credits.'
              : 'Then choose whether OpenCode runs on Ollama first, or keeps it as the fallback of the Plovin Platform — here or in Settings › AI models.'
          }
        />
      </Steps>
      {!isEditing && (
        <OllamaNextAction
          access={access}
          app={status.app}
          name={name}
          connected={connected}
          tool={tool}
          onConnect={connect}
        />
      )}
      {asksForServer ? (
        <OllamaServerForm
          access={access}
          tool={tool}
          onClose={isEditing ? close : undefined}
          onSaved={close}
        />
      ) : (
        <ChangeLink tool={tool} icon={Server} onClick={() => setIsEditing(true)}>
          {local ? 'Use another server' : 'Change the server or its key'}
        </ChangeLink>
      )}
      {saved && reachable && models.some(({ toolUse }) => toolUse) && (
        <OllamaModelPicker access={access} disabled={busy} onChoose={model => save({ model })} />
      )}
      {saved && <ProviderChoice access={access} disabled={busy} onSave={save} />}
      {reachable && <ContextNote access={access} />}
    </>
  )
}

/**
 * A server that answers is done even if it isn't saved yet. One that doesn't is a warning if the
 * user had saved it, and otherwise merely something to do.
 */
function serverStep(access: OllamaAccess, app: ConnectorApp | null): StepWords {
  const { url, saved, local, key, reachable, version, error } = access
  const address = <BreakableText text={withoutScheme(url)} />
  if (reachable) {
    return {
      state: 'done',
      title: ['Ollama', version].filter(Boolean).join(' '),
      detail: (
        <>
          {address}
          <p>
            {local ? `On ${OS.thisDevice}` : 'Remote server'}
            {key && ' · API key saved'}
          </p>
        </>
      ),
    }
  }
  // Without an application, as with a remote server, there is nothing to install here. On Linux
  // the title stays at "Start Ollama" even if no installation was found.
  const hasToInstall = app && !app.installed && OS.family !== 'linux'
  const startTitle = hasToInstall ? `Install Ollama on ${OS.thisDevice}` : 'Start Ollama'
  return {
    state: saved ? 'warn' : 'todo',
    title: local ? startTitle : 'Reach the Ollama server',
    detail: (
      <>
        {address}
        {error && <Note tone="warning">{error}</Note>}
      </>
    ),
  }
}

function modelStep({ reachable, effective, chosen, models, error }: OllamaAccess): StepWords {
  if (!reachable) {
    return {
      state: 'blocked',
      title: 'A model that calls tools',
      detail: 'OpenCode needs a model that calls tools (read, write, edit, run commands).',
    }
  }
  // The server answers but has no model to run, so the error is shown together with the command
  // that pulls one.
  if (!effective) {
    return {
      state: 'warn',
      title: 'Pull a model that calls tools',
      detail: (
        <>
          <Note tone="warning">{error}</Note>
          <p>
            In a terminal: <code>{PULL_HINT}</code>, then check again.
          </p>
        </>
      ),
    }
  }
  const usableCount = models.filter(({ toolUse }) => toolUse).length
  // The verb goes with the total, not with the usable count: "1 of 1 model calls tools", but "1 of
  // 3 models call tools".
  const modelsCall = models.length === 1 ? 'model calls' : 'models call'
  // Also covers a choice that can't be met: with chosen "gone" and effective "coder", the pick was
  // automatic. The same goes for chosen null.
  const whyThisOne = chosen === effective ? '' : ' · picked automatically: the most recently pulled one'
  return {
    state: 'done',
    title: `Model: ${effective}`,
    detail: `${usableCount} of ${models.length} ${modelsCall} tools${whyThisOne}.`,
  }
}
