/** The panel for GitHub and GitHub Actions, which share one connection. The user signs in with a code on github.com. */
import { Plug } from 'lucide-react'
import { type ReactNode, useState } from 'react'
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
  type StepWords,
} from '../pieces'
import styles from './mcp.module.css'

/** What is said before the user has signed in, by tool id. */
const SAME_CONNECTION: Partial<Record<string, string>> = {
  github:
    'The same connection as Settings › Repository providers: cloning, new repositories and pull requests.',
  github_actions:
    'The same GitHub connection as Settings › Repository providers: workflow runs, deploys on stages 08 and 10, checks and re-runs on pull requests.',
}

export function GithubSetup(props: McpSetupProps & { status: ConnectorStatus }) {
  const { toolId, name, connected, tool, session, status } = props
  const { github } = status
  const isSigningIn = tool.busy === 'authorize'
  const isSignedIn = github?.valid === true

  const untilQuit = useUntilQuitNote()
  const { app, reload } = useGitHubApp()
  // The onboarding shows this panel, too, but has no router for the link to the settings.
  const hasRouter = useInRouterContext()
  return (
    <>
      <Steps>
        <Step n={1} {...signInStep(status, toolId, untilQuit)} />
        <Step n={2} {...connectStep({ ...props, ready: isSignedIn })} />
      </Steps>
      {isSigningIn && <GitHubCode {...(session.op === 'sign_in' && session.prompt)} onCancel={tool.cancel} />}
      {!isSigningIn && !isSignedIn && (
        <SignIn name={name} again={github?.connected === true} tool={tool} app={app} onAppSaved={reload} />
      )}
      {!isSigningIn && isSignedIn && !connected && <ConnectButton name={name} tool={tool} />}
      {(hasRouter || isSignedIn) && (
        <div className={styles.links}>
          {hasRouter && (
            <Link to="/settings/repositories" className={styles.link}>
              Repository providers
            </Link>
          )}
          {isSignedIn && (
            <ExternalLink marked href={github.manageUrl}>
              Review access on GitHub
            </ExternalLink>
          )}
        </div>
      )}
    </>
  )
}

function signInStep({ github, error }: ConnectorStatus, toolId: string, untilQuit: ReactNode): StepWords {
  if (github?.valid) {
    return {
      state: 'done',
      title: `Signed in as @${github.login}`,
      detail: (
        <>
          {reachOf(github)}
          {untilQuit && <Note tone="warning">{untilQuit}</Note>}
        </>
      ),
    }
  }
  if (error) {
    return {
      state: 'warn',
      title: 'GitHub needs you to connect again',
      detail: <Note tone="warning">{error}</Note>,
    }
  }
  return { state: 'todo', title: 'Authorize Plovin on GitHub', detail: SAME_CONNECTION[toolId] }
}

/** What the connection gives access to. */
function reachOf({ name, repoCount, orgs }: GitHubStatus) {
  const repositories = repoCount !== null && counted(repoCount, 'repository', 'repositories')
  const organizations = orgs.length ? `orgs: ${orgs.join(', ')}` : 'no organizations visible'
  return [name, repositories, organizations].filter(Boolean).join(' · ')
}

interface SignInProps extends Pick<McpSetupProps, 'name' | 'tool'> {
  /** GitHub has been connected before, but doesn't accept that any more. */
  again: boolean
  /** The user's OAuth app. One that is `fixed` stands in the environment, and can't be changed here. */
  app: GitHubApp | null
  onAppSaved: () => void
}

/** Signs in through an OAuth app of the user’s own. If there is none yet, its form comes first. */
function SignIn({ name, again, tool, app, onAppSaved }: SignInProps) {
  const [isChangingApp, setIsChangingApp] = useState(false)
  if (app && (isChangingApp || !app.clientId)) {
    return (
      <GitHubAppForm
        app={app}
        onSaved={() => {
          onAppSaved()
          setIsChangingApp(false)
          void tool.authorize()
        }}
        onCancel={isChangingApp ? () => setIsChangingApp(false) : undefined}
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
        <ChangeLink tool={tool} onClick={() => setIsChangingApp(true)}>
          Change client ID
        </ChangeLink>
      )}
    </>
  )
}
