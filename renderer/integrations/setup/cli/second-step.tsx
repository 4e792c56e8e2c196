/** The second steps that are no sign-in: commands for the agents, a browser, a model provider that has to answer. */
import { Download, X } from 'lucide-react'
import type { ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import type { LocalToolController } from '../../controllers/local-tool'
import { CheckAgain, ExternalLink } from '../pieces'
import styles from './cli.module.css'

const CHROME = 'https://www.google.com/chrome/'

interface StepProps {
  status: ToolStatus
  tool: LocalToolController
}

export const AgentInstall = (props: StepProps) => <InstallStep {...props} label="Install" cancel="Cancel" />

export const BrowserInstall = (props: StepProps) => (
  <>
    <InstallStep {...props} label="Install Chrome for Testing" cancel="Cancel download" />
    <p className={styles.caption}>
      About 185 MB into Playwright’s browser cache, no admin rights needed. Or{' '}
      <ExternalLink href={CHROME}>install Google Chrome</ExternalLink> and check again — Plovin uses it when
      it’s {OS.family === 'mac' ? 'in Applications' : 'installed'}.
    </p>
  </>
)

/** `label`: when the program doesn’t name the step itself. */
function InstallStep({ status, tool, label, cancel }: StepProps & { label: string; cancel: string }) {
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

/** Once the commands are in, they can be renewed and go to more agents. */
export const AgentInstallMore = ({ status, tool }: StepProps) => (
  <div className={styles.more}>
    {status.signInModes.map(({ mode, label }) => (
      <Button key={mode} variant="link" disabled={tool.busy !== null} onClick={() => tool.signIn(mode)}>
        {label}
      </Button>
    ))}
  </div>
)

export const ProviderHelp = ({ tool }: StepProps) => <CheckAgain tool={tool} />
