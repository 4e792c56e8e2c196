/** Takes a program from not installed to connected: its steps, and the one control that moves it on. */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import type { ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import { Button, Loading } from '../../../ui/kit'
import { LOCAL_CLI } from '../../catalog'
import type { LocalToolController } from '../../controllers/local-tool'
import type { TerminalSession } from '../../controllers/terminal'
import { BreakableText, ConnectButton, connectStep, Note, Section, Step, Steps, TerminalLog } from '../pieces'
import { CopyNotes } from './copy-notes'
import { InstallChooser } from './install-chooser'
import { OptionalAccount } from './optional-account'
import { AgentInstall, AgentInstallMore, BrowserInstall, ProviderHelp } from './second-step'
import { type NextStepProps, SignIn } from './sign-in'
import { ABOUT, isReady, secondStep } from './words'

interface CliSetupProps {
  toolId: string
  name: string
  stagesLabel: string
  /** The workspace knows the tool, whether or not it works just now. */
  connected: boolean
  tool: LocalToolController
  session: TerminalSession
}

export function CliSetup({ toolId, name, stagesLabel, connected, tool, session }: CliSetupProps) {
  const { product, account, npmPackage } = LOCAL_CLI[toolId]!
  const { status, checking, busy } = tool
  const title = `${status?.product ?? product} on ${OS.thisDevice}`
  if (!status) return <Unknown title={title} product={product} tool={tool} />

  const { state, step2, binary } = status
  const installed = state === 'ready'
  const ready = isReady(status)
  const second = secondStep(status, account)
  const signedIn = installed && status.auth.state === 'signed_in'
  const promptShown = session.op === 'sign_in' && session.prompt

  return (
    <Section title={title} onRefresh={busy || checking ? undefined : tool.detect} refreshing={checking}>
      <Steps>
        <Step
          n={1}
          state={installed ? 'done' : state === 'broken' ? 'warn' : 'todo'}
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
        <Step n={second ? 3 : 2} {...connectStep({ toolId, name, stagesLabel, connected, ready })} />
      </Steps>
      <CopyNotes status={status} npmPackage={npmPackage} tool={tool} />

      {!installed && <InstallChooser product={product} status={status} tool={tool} />}
      {installed && !ready && <NextStep account={account} status={status} tool={tool} session={session} />}
      {ready && !connected && <ConnectButton name={name} tool={tool} />}
      {step2 === 'sign_in' && ready && (
        <SignIn again account={account} status={status} tool={tool} session={session} />
      )}
      {step2 === 'agents' && signedIn && <AgentInstallMore status={status} tool={tool} />}
      {step2 === 'account' && installed && (
        <OptionalAccount
          account={account}
          status={status}
          connected={connected}
          tool={tool}
          session={session}
        />
      )}
      {!promptShown && <TerminalLog session={session} />}
    </Section>
  )
}

function Unknown({ title, product, tool }: { title: string; product: string; tool: LocalToolController }) {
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

function installationTitle({ state, product, binary }: ToolStatus) {
  if (state === 'broken') return 'Installed, but it fails to start'
  if (state === 'not_installed') return `Not installed on ${OS.thisDevice}`
  return [product, binary?.version].filter(Boolean).join(' ')
}

function NextStep(props: NextStepProps) {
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
