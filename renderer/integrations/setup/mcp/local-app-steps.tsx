/**
 * The panel for a desktop application that has an MCP server. The user installs the application, opens it, and turns its
 * server on if that is off.
 */
import type { ConnectorApp, ConnectorStatus } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import type { McpToolController } from '../../controllers/mcp-tool'
import {
  BreakableText,
  CheckAgain,
  ConnectButton,
  connectStep,
  DownloadApp,
  Note,
  OpenApp,
  Step,
  type StepState,
  Steps,
} from '../pieces'
import { isUsable } from './words'

interface LocalAppStepsProps {
  toolId: string
  status: ConnectorStatus
  name: string
  stagesLabel: string
  connected: boolean
  tool: McpToolController
}

/**
 * There are three steps, or four if the application has a switch for its server, which gets a step
 * of its own before the last one. For example, an application with a switch that is running but
 * not answering has step 2 done, step 3 to do, and step 4 not yet ready.
 */
export function LocalAppSteps(props: LocalAppStepsProps) {
  const { status } = props
  // The panel is only for tools whose status describes an application. Without `app`, the reads
  // below would throw.
  const app = status.app!
  const isAnswering = isUsable(status)
  // Shown in one place only: in the server's step if there is a switch, otherwise in the step for
  // opening the application.
  const problem = status.error && <Note tone="warning">{status.error}</Note>
  return (
    <>
      <Steps>
        <Step
          n={1}
          state={app.installed ? 'done' : 'todo'}
          title={
            app.installed
              ? [app.name, app.version].filter(Boolean).join(' ')
              : `${app.name} isn’t installed on ${OS.thisDevice}`
          }
          detail={
            app.path ? (
              <BreakableText text={app.path} />
            ) : (
              `Plovin talks to ${app.name} through the MCP server it ships with.`
            )
          }
        />
        <Step
          n={2}
          {...openStep(app, isAnswering, status.error)}
          detail={
            <>
              {app.account && <p>Signed in as {app.account}</p>}
              {app.document && (
                <p>
                  Editing <BreakableText text={app.document} />
                </p>
              )}
              {!app.serverSwitch && problem}
            </>
          }
        />
        {app.serverSwitch && (
          <Step
            n={3}
            state={serverState(app, isAnswering, status.error)}
            title={isAnswering ? `${app.name}’s MCP server is on` : `Turn on ${app.name}’s MCP server`}
            detail={
              <>
                {isAnswering ? (
                  <BreakableText text={status.serverUrl.replace(/^https?:\/\//, '')} />
                ) : (
                  app.serverSwitch
                )}
                {problem}
              </>
            }
          />
        )}
        <Step n={app.serverSwitch ? 4 : 3} {...connectStep({ ...props, ready: isAnswering })} />
      </Steps>
      <NextAction {...props} />
    </>
  )
}

/**
 * Offers the one action that comes next, so the order of the checks matters: download what is
 * missing, connect what answers, check again what runs without answering, and open the rest.
 */
function NextAction({ status, name, connected, tool }: LocalAppStepsProps) {
  const app = status.app!
  if (!app.installed) return <DownloadApp app={app} />
  // Once the tool is connected, this gives `false`, which React renders as nothing.
  if (isUsable(status)) return !connected && <ConnectButton name={name} tool={tool} />
  if (app.running) return <CheckAgain tool={tool} />
  return <OpenApp tool={tool} label={`Open ${app.name}`} awaited={app.name} />
}

/** An application without a switch for its server has to be open and answering. With one, the next step has the rest. */
function openStep(app: ConnectorApp, isAnswering: boolean, error: string | null) {
  const { name, running, serverSwitch } = app
  const state = openState(app, isAnswering, error)
  if (isAnswering && !serverSwitch) return { state, title: `${name} is open and answering` }
  return { state, title: running ? `${name} is open` : `Open ${name}` }
}

function openState(
  { installed, running, serverSwitch }: ConnectorApp,
  isAnswering: boolean,
  error: string | null,
): StepState {
  if (!installed) return 'blocked'
  // Running without answering is enough when there is a switch, as the server's own step covers
  // the rest. Without a switch, the same application is still to do, or a warning if there is an
  // error.
  if (serverSwitch ? running : isAnswering) return 'done'
  return !serverSwitch && error ? 'warn' : 'todo'
}

/**
 * A closed application blocks this step before any error is looked at, so the step warns only
 * while the application runs.
 */
function serverState({ running }: ConnectorApp, isAnswering: boolean, error: string | null): StepState {
  if (!running) return 'blocked'
  if (isAnswering) return 'done'
  return error ? 'warn' : 'todo'
}
