/** The panel for a hosted MCP server: the user approves in the browser that the application may use it. */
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
  type StepWords,
  WaitingBox,
} from '../pieces'
import { isUsable } from './words'

/**
 * Being authorized is not enough for "done": a status that is authorized but has an error isn't
 * usable, so it falls through to the warning.
 */
function authorizationStep(status: ConnectorStatus, account?: string): StepWords {
  if (isUsable(status)) return { state: 'done', title: `Authorized with your ${account}` }
  if (status.error) return { state: 'warn', title: 'Authorization needs attention' }
  return { state: 'todo', title: `Authorize access with your ${account}` }
}

/**
 * Below the steps stands at most one of three things: the waiting box while authorizing, the
 * button to authorize while the server isn't usable, or the button to connect. A server that is
 * usable and connected needs none of them.
 */
export function OauthSteps(props: McpSetupProps & { status: ConnectorStatus }) {
  const { toolId, name, connected, tool, session, status } = props
  const { account, portal = 'account portal', note } = MCP_TOOL[toolId]!
  const { authorized, error, server, serverUrl } = status

  // An error after an earlier approval makes this false again, which holds back step 2 and brings
  // back the button, now as "Authorize again".
  const usable = isUsable(status)
  const isAuthorizing = tool.busy === 'authorize'
  // When there is a note, it shows as a warning once the server is usable. Before that, it only
  // decides whether the text under the button promises an encrypted token or says that access
  // lasts until the user quits.
  const untilQuit = useUntilQuitNote()
  // Only a sign-in has a page to open again. Until its prompt is there, the waiting box says that
  // the authorization is starting.
  const prompt = session.op === 'sign_in' ? session.prompt : null
  return (
    <>
      <Steps>
        <Step
          n={1}
          {...authorizationStep(status, account)}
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
      {isAuthorizing && (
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
      )}
      {!isAuthorizing && !usable && (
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
      )}
      {!isAuthorizing && usable && !connected && <ConnectButton name={name} tool={tool} />}
    </>
  )
}
