/** Connects GitHub, once for the whole application: the user enters a code there. */
import { Plug } from 'lucide-react'
import { useState } from 'react'
import { Link, useInRouterContext } from 'react-router'
import type { ConnectorStatus, GitHubStatus } from '../../../../common/connections'
import type { GitHubApp } from '../../../../main/git/github/oauth-app'
import { GitHubAppForm, useGitHubApp } from '../../../projects/import/github-app'
import { useUntilQuitNote } from '../../../ui/data'
import { counted, OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import type { McpSetupProps } from '../panel'
import {
  ChangeLink,
  ConnectButton,
  connectStep,
  ExternalLink,
  GitHubCode,
  Note,
  Step,
  Steps,
} from '../pieces'
import styles from './mcp.module.css'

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
  const untilQuit = useUntilQuitNote()
  const { app, reload } = useGitHubApp()
  // The onboarding shows this panel outside the routes.
  const routed = useInRouterContext()
  return (
    <>
      <Steps>
        {usable ? (
          <Step
            n={1}
            state="done"
            title={`Signed in as @${github.login}`}
            detail={
              <>
                {reach(github)}
                {untilQuit && <Note tone="warning">{untilQuit}</Note>}
              </>
            }
          />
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
        <GitHubCode {...(session.op === 'sign_in' && session.prompt)} onCancel={tool.cancel} />
      ) : !usable ? (
        <SignIn name={name} again={github?.connected === true} tool={tool} app={app} onApp={reload} />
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

interface SignInProps extends Pick<McpSetupProps, 'name' | 'tool'> {
  /** GitHub has been connected before. */
  again: boolean
  app: GitHubApp | null
  /** Another app is kept now. */
  onApp: () => void
}

/** Through the user’s own OAuth app, which is asked for first. */
function SignIn({ name, again, tool, app, onApp }: SignInProps) {
  const [changing, setChanging] = useState(false)
  if (app && (changing || !app.clientId)) {
    return (
      <GitHubAppForm
        app={app}
        onSaved={() => {
          onApp()
          setChanging(false)
          void tool.authorize()
        }}
        onCancel={changing ? () => setChanging(false) : undefined}
      />
    )
  }
  return (
    <>
      <Button variant="primary" icon={Plug} disabled={tool.busy !== null} onClick={tool.authorize}>
        {again ? 'Connect again' : `Connect ${name}`}
      </Button>
      <Note>You enter a code on github.com. The token stays encrypted on {OS.thisDevice}.</Note>
      {app?.clientId && !app.fixed && (
        <ChangeLink tool={tool} onClick={() => setChanging(true)}>
          Change client ID
        </ChangeLink>
      )}
    </>
  )
}
