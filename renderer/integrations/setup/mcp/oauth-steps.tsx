/** Lets the application into a hosted MCP server: the user approves in the browser, then the pipeline is told. */
import { KeyRound } from 'lucide-react'
import type { ConnectorStatus } from '../../../../common/connections'
import { useUntilQuitNote } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import { MCP_TOOL } from '../../catalog'
import type { McpSetupProps } from '../panel'
import {
  BreakableText,
  ConnectButton,
  connectStep,
  ExternalLink,
  Note,
  Step,
  Steps,
  WaitingBox,
} from '../pieces'
import { isUsable } from './words'

export function OauthSteps(props: McpSetupProps & { status: ConnectorStatus }) {
  const { toolId, name, connected, tool, session, status } = props
  const { account, portal = 'account portal', note } = MCP_TOOL[toolId]!
  const { authorized, error, server, serverUrl } = status
  const usable = isUsable(status)
  const untilQuit = useUntilQuitNote()
  const prompt = session.op === 'sign_in' ? session.prompt : null
  return (
    <>
      <Steps>
        <Step
          n={1}
          state={usable ? 'done' : error ? 'warn' : 'todo'}
          title={
            usable
              ? `Authorized with your ${account}`
              : error
                ? 'Authorization needs attention'
                : `Authorize access with your ${account}`
          }
          detail={
            <>
              <BreakableText text={serverUrl.replace(/^https:\/\//, '')} />
              {server && (
                <p>
                  {server.name} {server.version}
                </p>
              )}
              {error && <Note tone="warning">{error}</Note>}
              {usable && untilQuit && <Note tone="warning">{untilQuit}</Note>}
            </>
          }
        />
        <Step n={2} {...connectStep({ ...props, ready: usable })} />
      </Steps>
      {tool.busy === 'authorize' ? (
        <WaitingBox label="Waiting for your approval…" onCancel={tool.cancel}>
          {prompt ? (
            <p>
              Sign in and approve access in the {portal} (opened in your browser).{' '}
              <ExternalLink marked href={prompt.url}>
                Open the page again
              </ExternalLink>
            </p>
          ) : (
            <p>Starting the authorization…</p>
          )}
        </WaitingBox>
      ) : !usable ? (
        <>
          <Button variant="primary" icon={KeyRound} disabled={tool.busy !== null} onClick={tool.authorize}>
            {authorized || error ? 'Authorize again' : `Authorize ${name}`}
          </Button>
          <Note>
            You approve access in the {portal}.{' '}
            {untilQuit ? 'It lasts until you quit.' : `The token stays encrypted on ${OS.thisDevice}.`}
          </Note>
          {note && <Note tone="warning">{note}</Note>}
        </>
      ) : (
        !connected && <ConnectButton name={name} tool={tool} />
      )}
    </>
  )
}
