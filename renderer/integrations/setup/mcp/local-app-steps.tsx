/** Gets a desktop application’s own MCP server to answer: installed, open, and switched on where that is needed. */
import { AppWindow, Download } from 'lucide-react'
import type { ConnectorApp, ConnectorStatus } from '../../../../main/integrations/connector'
import { OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import { BreakableText, ConnectButton, connectStep, Note, Step, type StepState, Steps } from '../pieces'
import styles from './mcp.module.css'
import { isUsable } from './words'

export interface LocalAppStepsProps {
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
        <>
          <a href={app.downloadUrl} target="_blank" rel="noreferrer" className={styles.download}>
            <Download size={14} aria-hidden />
            Download {app.name}
          </a>
          <Note>Install it, then come back and check again.</Note>
        </>
      ) : !answering ? (
        <OpenButton app={app} tool={tool} />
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

function OpenButton({ app, tool }: { app: ConnectorApp; tool: McpToolController }) {
  const opening = tool.busy === 'open'
  return (
    <Button
      variant="primary"
      icon={AppWindow}
      loading={opening}
      disabled={tool.busy !== null && !opening}
      onClick={app.running ? tool.detect : tool.openApp}
    >
      {opening ? `Waiting for ${app.name}…` : app.running ? 'Check again' : `Open ${app.name}`}
    </Button>
  )
}
