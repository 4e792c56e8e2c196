/** Gets a desktop application’s own MCP server to answer: installed, open, and switched on where that is needed. */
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

export function LocalAppSteps(props: LocalAppStepsProps) {
  const { status, name, connected, tool } = props
  const app = status.app!
  const answering = isUsable(status)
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
          {...openStep(app, answering, status.error)}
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
            state={!app.running ? 'blocked' : answering ? 'done' : status.error ? 'warn' : 'todo'}
            title={answering ? `${app.name}’s MCP server is on` : `Turn on ${app.name}’s MCP server`}
            detail={
              <>
                {answering ? (
                  <BreakableText text={status.serverUrl.replace(/^https?:\/\//, '')} />
                ) : (
                  app.serverSwitch
                )}
                {problem}
              </>
            }
          />
        )}
        <Step n={app.serverSwitch ? 4 : 3} {...connectStep({ ...props, ready: answering })} />
      </Steps>
      {!app.installed ? (
        <DownloadApp app={app} />
      ) : !answering ? (
        app.running ? (
          <CheckAgain tool={tool} />
        ) : (
          <OpenApp tool={tool} label={`Open ${app.name}`} awaited={app.name} />
        )
      ) : (
        !connected && <ConnectButton name={name} tool={tool} />
      )}
    </>
  )
}

function openStep(app: ConnectorApp, answering: boolean, error: string | null) {
  const { name, installed, running, serverSwitch } = app
  const done = serverSwitch ? running : answering
  const state: StepState = !installed ? 'blocked' : done ? 'done' : !serverSwitch && error ? 'warn' : 'todo'
  if (answering && !serverSwitch) return { state, title: `${name} is open and answering` }
  return { state, title: running ? `${name} is open` : `Open ${name}` }
}
