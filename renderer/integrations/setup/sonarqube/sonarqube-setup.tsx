/** The panel for SonarQube: the user pastes a token, and an MCP server has to answer with it. */
import { KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { ConnectorStatus, SonarFacts } from '../../../../common/connections'
import { counted } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import { GetDocker } from '../docker/get-docker'
import { isUsable } from '../mcp/words'
import type { McpPanelProps } from '../panel'
import {
  BreakableText,
  ChangeLink,
  CheckAgain,
  ConnectButton,
  connectStep,
  Note,
  Step,
  type StepState,
  Steps,
  type StepWords,
  TerminalLog,
  withoutScheme,
} from '../pieces'
import { expiryOf } from './expiry'
import { ImageDownload } from './image-download'
import { TokenForm } from './token-form'

/**
 * Shows the token form when there is no token, when the user asked for it, or when the token was
 * refused. With a valid token it shows the next action instead. While a token without a user is
 * still being checked, neither appears.
 */
export function SonarQubeSetup(props: McpPanelProps) {
  const { tool, status, session, rotateSignal } = props
  const sonar = status.sonar ?? null
  // Both values open the same form. Rotating replaces only the token and puts the focus in its
  // field, while a change offers the whole form.
  const [editing, setEditing] = useState<'change' | 'rotate' | null>(null)

  // Each click on “Rotate token” in the drawer opens the form.
  const [handledSignal, setHandledSignal] = useState(0)
  // Compared while rendering, so the form opens without first painting the old state. Storing the
  // signal ends the repetition: going from 0 to 1 opens the form once, and closing it then lasts
  // until the signal is 2.
  if (rotateSignal !== handledSignal) {
    setHandledSignal(rotateSignal)
    setEditing('rotate')
  }

  // A user is known only if SonarQube accepted the token, so this decides between the form and the
  // next steps.
  const isTokenValid = Boolean(sonar?.user)
  const isTokenRefused = !isTokenValid && !tool.checking
  // The key gives the form a fresh start when editing switches between change and rotate, so
  // nothing typed for one is carried into the other. It can be closed only if the user opened it
  // and the token is valid.
  return (
    <>
      <Steps>
        <Step n={1} {...tokenStep(status)} />
        <Step n={2} {...serverStep(status)} />
        <Step n={3} {...connectStep({ ...props, ready: isUsable(status) })} />
      </Steps>
      {!sonar || editing || isTokenRefused ? (
        <TokenForm
          key={editing}
          saved={sonar}
          tool={tool}
          // Without a token on this computer, there is none to replace, and the whole form is needed.
          rotating={editing === 'rotate' && sonar !== null}
          focused={editing === 'rotate'}
          onClose={editing && isTokenValid ? () => setEditing(null) : undefined}
          onSaved={() => setEditing(null)}
        />
      ) : (
        isTokenValid && (
          <>
            <NextAction {...props} sonar={sonar} onRotate={() => setEditing('rotate')} />
            <ChangeLink tool={tool} onClick={() => setEditing('change')}>
              Change the token or instance
            </ChangeLink>
          </>
        )
      )}
      {session.op === 'install' && <TerminalLog session={session} />}
    </>
  )
}

function tokenStep({ sonar, error }: ConnectorStatus): StepWords {
  if (!sonar) {
    return {
      state: 'todo',
      title: 'Add a SonarQube user token',
      detail: 'Plovin reaches SonarQube through its official MCP server, as the user the token belongs to.',
    }
  }
  const { url, organization, user, tokenExpiry, instance } = sonar
  // The organization is optional, and the filter keeps its absence from leaving a stray dot behind
  // the address.
  const place = <BreakableText text={[withoutScheme(url), organization].filter(Boolean).join(' · ')} />
  // Without a user the status error is about the token, so it is shown here and serverStep leaves
  // it out.
  if (!user) {
    return {
      state: 'warn',
      title: 'The token needs attention',
      detail: (
        <>
          {place}
          {error && <Note tone="warning">{error}</Note>}
        </>
      ),
    }
  }
  // A valid token can still warn: with 5 days left the step is a warning, with 30 it is done. A
  // token without a reported expiry counts as done.
  const expiry = expiryOf(tokenExpiry)
  return {
    state: expiry.soon ? 'warn' : 'done',
    title: instance ?? 'SonarQube',
    detail: (
      <>
        {place}
        <Note tone={expiry.soon ? 'warning' : 'muted'}>
          Token of {user} · {expiry.text}
        </Note>
      </>
    ),
  }
}

/**
 * Covers both ways to run the server: with an image it is a Docker container, without one
 * SonarQube hosts it. The title names the first obstacle, and NextAction offers the matching
 * remedy.
 */
function serverStep(status: ConnectorStatus): StepWords {
  const { sonar, app, server, serverUrl } = status
  if (!sonar) {
    return {
      state: 'blocked',
      title: 'SonarQube MCP server',
      detail:
        'Hosted by SonarQube for Cloud and Server 2026.3+; otherwise Plovin runs the official image in Docker.',
    }
  }
  const { user, image, projects } = sonar
  const isAnswering = isUsable(status)
  const error = user ? status.error : null
  // Facts that aren't known are dropped before joining. The projects are compared with null, so a
  // count of 0 is still shown, which tells the user that the token sees none.
  const facts = [
    server && `${server.name} ${server.version}`.trim(),
    app?.version && `Docker ${app.version}`,
    projects !== null && `${counted(projects, 'project')} visible`,
  ]
    .filter(Boolean)
    .join(' · ')

  // The order decides: an invalid token blocks the step whatever the server does, and an answering
  // server is done even if an error is reported.
  function serverState(): StepState {
    if (!user) return 'blocked'
    if (isAnswering) return 'done'
    return error ? 'warn' : 'todo'
  }
  function serverTitle(): string {
    if (!user) return 'SonarQube MCP server'
    if (isAnswering) return `MCP server ${image ? 'running in Docker' : 'answering'}`
    // Names what the container lacks if that is known, and falls back to a general title, as for a
    // server hosted by SonarQube.
    return lackOfContainer(status) ?? 'The MCP server needs attention'
  }

  return {
    state: serverState(),
    title: serverTitle(),
    detail: (
      <>
        <BreakableText text={image ? `${image.name} · Docker` : withoutScheme(serverUrl)} />
        {facts && <p>{facts}</p>}
        {image && user && !isAnswering && !error && (
          <p>
            This server doesn’t host the MCP server itself (Server 2026.3+ commercial editions do), so Plovin
            runs the official image in Docker.
          </p>
        )}
        {error && <Note tone="warning">{error}</Note>}
      </>
    ),
  }
}

/** What the server's container lacks. Null if it lacks nothing, or if SonarQube hosts the server itself. */
function lackOfContainer({ app, sonar }: ConnectorStatus): string | null {
  // Each check below builds on the one before: an image can only be downloaded once Docker is
  // installed and running, and only a present image can be damaged.
  if (!app || !sonar?.image) return null
  if (!app.installed) return 'Install Docker to run the MCP server'
  if (!app.running) return 'Start Docker'
  if (!sonar.image.present) return 'Download the MCP server image'
  return sonar.image.damaged ? 'Download the MCP server image again' : null
}

interface NextActionProps extends McpPanelProps {
  sonar: SonarFacts
  onRotate: () => void
}

/**
 * Offers one action at a time: get the server to answer, then connect, then renew a token that is
 * about to expire. The panel shows it only for a valid token.
 */
function NextAction({ name, connected, integrationStatus, tool, status, sonar, onRotate }: NextActionProps) {
  const { app } = status
  const { image, tokenExpiry } = sonar
  if (!isUsable(status)) {
    // Docker comes before the image, because the download needs it running. If neither is the
    // obstacle, all that is left is to check again.
    if (app && image && !app.running) return <GetDocker app={app} tool={tool} />
    if (image && (!image.present || image.damaged)) return <ImageDownload image={image} tool={tool} />
    return <CheckAgain tool={tool} />
  }
  if (!connected) return <ConnectButton name={name} tool={tool} />
  // Once the workspace knows that the token expires, the drawer offers this itself.
  if (integrationStatus === 'token_expiring' || !expiryOf(tokenExpiry).soon) return null
  // Reached only when connected, with a token that has expired or has at most 7 days left. It
  // opens the same form as the drawer's own button.
  return (
    <Button variant="primary" icon={KeyRound} disabled={tool.busy !== null} onClick={onRotate}>
      Rotate token
    </Button>
  )
}
