/** Connects GitHub, once for the whole application: the user enters a code there. */
import { Plug } from 'lucide-react'
import { Link, useInRouterContext } from 'react-router'
import type { GitHubStatus } from '../../../../main/git/github'
import type { ConnectorStatus } from '../../../../main/integrations/connector'
import { counted, OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import {
  ConnectButton,
  connectStep,
  DeviceCode,
  ExternalLink,
  Note,
  Step,
  Steps,
  WaitingBox,
} from '../pieces'
import styles from './mcp.module.css'
import type { McpSetupProps } from './mcp-setup'

const SAME_CONNECTION: Partial<Record<string, string>> = {
  github:
    'The same connection as Settings › Repository providers: cloning, new repositories and pull requests.',
  github_actions:
    'The same GitHub connection as Settings › Repository providers: workflow runs, deploys on stages 08 and 10, checks and re-runs on pull requests.',
}

export function GithubSetup(props: McpSetupProps & { status: ConnectorStatus }) {
  const { toolId, name, connected, tool, session, status } = props
  const { github, error } = status
  const usable = github?.valid === true
  // The onboarding shows this panel outside the routes.
  const routed = useInRouterContext()
  return (
    <>
      <Steps>
        {usable ? (
          <Step n={1} state="done" title={`Signed in as @${github.login}`} detail={reach(github)} />
        ) : error ? (
          <Step
            n={1}
            state="warn"
            title="GitHub needs you to connect again"
            detail={<Note tone="warning">{error}</Note>}
          />
        ) : (
          <Step n={1} state="todo" title="Authorize Plovin on GitHub" detail={SAME_CONNECTION[toolId]} />
        )}
        <Step n={2} {...connectStep({ ...props, ready: usable })} />
      </Steps>
      {tool.busy === 'authorize' ? (
        <Authorizing prompt={session.op === 'sign_in' ? session.prompt : null} onCancel={tool.cancel} />
      ) : !usable ? (
        <>
          <Button variant="primary" icon={Plug} disabled={tool.busy !== null} onClick={tool.authorize}>
            {github?.connected ? 'Connect again' : `Connect ${name}`}
          </Button>
          <Note>You enter a code on github.com. The token stays encrypted on {OS.thisDevice}.</Note>
        </>
      ) : (
        !connected && <ConnectButton name={name} tool={tool} />
      )}
      {(routed || usable) && (
        <div className={styles.links}>
          {routed && (
            <Link to="/settings/repositories" className={styles.link}>
              Repository providers
            </Link>
          )}
          {usable && (
            <ExternalLink marked href={github.manageUrl}>
              Review access on GitHub
            </ExternalLink>
          )}
        </div>
      )}
    </>
  )
}

function reach({ name, repoCount, orgs }: GitHubStatus) {
  const repositories = repoCount !== null && counted(repoCount, 'repository', 'repositories')
  const organizations = orgs.length ? `orgs: ${orgs.join(', ')}` : 'no organizations visible'
  return [name, repositories, organizations].filter(Boolean).join(' · ')
}

interface AuthorizingProps {
  prompt: McpSetupProps['session']['prompt']
  onCancel: () => void
}

const Authorizing = ({ prompt, onCancel }: AuthorizingProps) => (
  <WaitingBox label="Waiting for GitHub…" onCancel={onCancel}>
    {prompt?.code ? (
      <>
        <p>
          Enter this code at{' '}
          <ExternalLink href={prompt.url}>{prompt.url.replace(/^https?:\/\//, '')}</ExternalLink> (opened in
          your browser) and approve <em>Plovin Arbenza</em>. Grant access to the organizations the pipeline
          should use.
        </p>
        <DeviceCode code={prompt.code} />
      </>
    ) : (
      <p>Requesting a code from GitHub…</p>
    )}
  </WaitingBox>
)
