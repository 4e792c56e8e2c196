/** The panel that sets up a program: its steps to being connected, and the button for the next one. */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import type { ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import { Button, Loading } from '../../../ui/kit'
import { LOCAL_CLI } from '../../catalog'
import type { LocalToolController } from '../../controllers/local-tool'
import type { TerminalSession } from '../../controllers/terminal'
import {
  BreakableText,
  ConnectButton,
  connectStep,
  Note,
  Section,
  Step,
  type StepState,
  Steps,
  TerminalLog,
} from '../pieces'
import { CopyNotes } from './copy-notes'
import { InstallChooser } from './install-chooser'
import { OptionalAccount } from './optional-account'
import { AgentInstall, AgentInstallMore, BrowserInstall, ProviderHelp } from './second-step'
import { type NextStepProps, SignIn } from './sign-in'
import { ABOUT, isReady, secondStep } from './words'

/**
 * What the panel gets from outside: the key of the program, its texts for the last step, and the
 * two controllers that its buttons and output work with.
 */
interface CliSetupProps {
  /**
   * Has to be a key of LOCAL_CLI, because CliSetup destructures that entry without a check.
   */
  toolId: string
  name: string
  /**
   * Only handed on to connectStep, for the words of the last step.
   */
  stagesLabel: string
  /** Whether the workspace has the tool as connected, even if it doesn't work at the moment. */
  connected: boolean
  /**
   * Holds the latest status and what is running now. The panel follows from these two, so an
   * action changes the view by changing the controller.
   */
  tool: LocalToolController
  session: TerminalSession
}

/**
 * Derives the panel from tool.status at each render and keeps no state of its own. Take a program
 * with the step2 "sign_in" that is installed but signed out: step 1 is done, step 2 is to do, and
 * SecondStep offers the sign-in. Once auth.state is "signed_in", isReady turns true, SecondStep
 * goes, and ConnectButton (unless it is connected) and the link to sign in again appear.
 */
export function CliSetup({ toolId, name, stagesLabel, connected, tool, session }: CliSetupProps) {
  const { product, account, npmPackage } = LOCAL_CLI[toolId]!
  const { status, checking, busy } = tool
  // The name from the status wins. The one in the catalog stands in as long as there is no status.
  const title = `${status?.product ?? product} on ${OS.thisDevice}`
  // Everything below reads fields of the status, so this return has to come first.
  if (!status) return <WithoutStatus title={title} product={product} tool={tool} />

  const { state, step2, binary } = status
  // A broken program counts as not installed here, so it gets the InstallChooser, which then says
  // "Reinstall".
  const isInstalled = state === 'ready'
  const isToolReady = isReady(status)
  // Null if the account is optional. Connecting is then step 2 instead of step 3.
  const second = secondStep(status, account)
  // Matters for "agents", where "signed_in" means that the commands are installed, since they are
  // installed through tool.signIn.
  const isSignedIn = isInstalled && status.auth.state === 'signed_in'
  // While the user is asked to sign in, the program's output would only distract.
  const asksToSignIn = session.op === 'sign_in' && session.prompt

  return (
    <Section title={title} onRefresh={busy || checking ? undefined : tool.detect} refreshing={checking}>
      <Steps>
        <Step
          n={1}
          state={INSTALLATION_STEP[state]}
          title={installationTitle(status)}
          detail={
            binary ? (
              <>
                <BreakableText text={binary.path} />
                {binary.error && <Note tone="warning">{binary.error}</Note>}
              </>
            ) : (
              ABOUT[step2]({ product: status.product, account })
            )
          }
        />
        {second && <Step n={2} {...second} />}
        <Step
          n={second ? 3 : 2}
          {...connectStep({ toolId, name, stagesLabel, connected, ready: isToolReady })}
        />
      </Steps>
      <CopyNotes status={status} npmPackage={npmPackage} tool={tool} />

      {!isInstalled && <InstallChooser product={product} status={status} tool={tool} />}
      {isInstalled && !isToolReady && (
        <SecondStep account={account} status={status} tool={tool} session={session} />
      )}
      {isToolReady && !connected && <ConnectButton name={name} tool={tool} />}
      {step2 === 'sign_in' && isToolReady && (
        <SignIn again account={account} status={status} tool={tool} session={session} />
      )}
      {step2 === 'agents' && isSignedIn && <AgentInstallMore status={status} tool={tool} />}
      {step2 === 'account' && isInstalled && (
        <OptionalAccount
          account={account}
          status={status}
          connected={connected}
          tool={tool}
          session={session}
        />
      )}
      {!asksToSignIn && <TerminalLog session={session} />}
    </Section>
  )
}

interface WithoutStatusProps {
  title: string
  product: string
  tool: LocalToolController
}

/**
 * Stands in for the panel without a status, either because the first check is still running or
 * because it ended without a result. The section gets no refresh here, as the button below does
 * the same.
 */
function WithoutStatus({ title, product, tool }: WithoutStatusProps) {
  return (
    <Section title={title}>
      {tool.checking ? (
        <Loading>
          Checking {OS.thisDevice} for {product}…
        </Loading>
      ) : (
        <>
          <Note tone="warning" icon={TriangleAlert}>
            Couldn’t check {OS.thisDevice} for {product}.
          </Note>
          <Button icon={RefreshCw} onClick={tool.detect}>
            Check again
          </Button>
        </>
      )}
    </Section>
  )
}

/**
 * Being a Record over all states, it stops compiling when a state is added without a look for its
 * step.
 */
const INSTALLATION_STEP: Record<ToolStatus['state'], StepState> = {
  ready: 'done',
  broken: 'warn',
  not_installed: 'todo',
}

/**
 * The title of step 1. For a working program, the filter drops a missing version, so that "Tool"
 * and "1.2.0" give "Tool 1.2.0", and "Tool" alone leaves no space at the end.
 */
function installationTitle({ state, product, binary }: ToolStatus) {
  if (state === 'broken') return 'Installed, but it fails to start'
  if (state === 'not_installed') return `Not installed on ${OS.thisDevice}`
  return [product, binary?.version].filter(Boolean).join(' ')
}

/** What has to be done once the program is installed: it depends on the program. */
function SecondStep(props: NextStepProps) {
  // The default is for "sign_in". An optional account doesn't get here: such a program is ready as
  // soon as it is installed, and CliSetup shows this step only while it isn't ready.
  switch (props.status.step2) {
    case 'agents':
      return <AgentInstall {...props} />
    case 'browser':
      return <BrowserInstall {...props} />
    case 'provider':
      return <ProviderHelp {...props} />
    default:
      return <SignIn {...props} />
  }
}
