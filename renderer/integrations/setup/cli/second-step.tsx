/**
 * What some programs need besides being installed, other than a sign-in: commands for the coding agents, a browser, or
 * a provider of models that answers.
 */
import { Download, X } from 'lucide-react'
import type { ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import type { LocalToolController } from '../../controllers/local-tool'
import { CheckAgain, ExternalLink } from '../pieces'
import styles from './cli.module.css'

const CHROME = 'https://www.google.com/chrome/'

interface SecondStepProps {
  status: ToolStatus
  tool: LocalToolController
}

export const AgentInstall = (props: SecondStepProps) => (
  <InstallStep {...props} label="Install" cancel="Cancel" />
)

export const BrowserInstall = (props: SecondStepProps) => (
  <>
    <InstallStep {...props} label="Install Chrome for Testing" cancel="Cancel download" />
    <p className={styles.caption}>
      About 185 MB into Playwright’s browser cache, no admin rights needed. Or{' '}
      <ExternalLink href={CHROME}>install Google Chrome</ExternalLink> and check again — Plovin uses it when
      it’s {OS.family === 'mac' ? 'in Applications' : 'installed'}.
    </p>
  </>
)

interface InstallStepProps extends SecondStepProps {
  /** For the button, unless the program has a name for the step itself. */
  label: string
  cancel: string
}

/** For these programs, the ways to sign in stand for what can be installed: whoever installs it "signs in". */
function InstallStep({ status, tool, label, cancel }: InstallStepProps) {
  const mode = status.signInModes[0]
  if (tool.busy === 'sign_in') {
    return (
      <Button icon={X} onClick={tool.cancel}>
        {cancel}
      </Button>
    )
  }
  return (
    <Button
      variant="primary"
      icon={Download}
      disabled={!mode || tool.busy !== null}
      className={styles.wrapping}
      onClick={() => mode && tool.signIn(mode.mode)}
    >
      {mode?.label ?? label}
    </Button>
  )
}

/** For commands that are installed already: they can be installed anew, or into other agents. */
export const AgentInstallMore = ({ status, tool }: SecondStepProps) => (
  <div className={styles.more}>
    {status.signInModes.map(({ mode, label }) => (
      <Button key={mode} variant="link" disabled={tool.busy !== null} onClick={() => tool.signIn(mode)}>
        {label}
      </Button>
    ))}
  </div>
)

export const ProviderHelp = ({ tool }: SecondStepProps) => <CheckAgain tool={tool} />
