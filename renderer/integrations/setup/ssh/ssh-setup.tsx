/** The panel for SSH: the servers that stages log in to, with the ssh of this computer. */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import type { SshFacts, SshServerView } from '../../../../common/connections'
import { counted, OS } from '../../../ui/format'
import { Button, Pill } from '../../../ui/kit'
import { isUsable } from '../mcp/words'
import type { McpPanelProps } from '../panel'
import {
  BreakableText,
  ConnectButton,
  connectStep,
  MachineCard,
  MachineSection,
  Note,
  Step,
  Steps,
  type StepWords,
  useFollowUp,
} from '../pieces'
import { ServerForm } from './server-form'

/** The main process refuses to save more. */
const MAX_SERVERS = 20

/**
 * Shows three steps (ssh itself, the servers, the connection) and below them the servers as cards.
 * One state decides which form is open, so there is at most one: in place of its card for a saved
 * server, or after the cards for a new one. Meanwhile the other cards are locked and the button to
 * add a server is hidden.
 */
export function SshSetup(props: McpPanelProps) {
  const { name, connected, tool, status } = props
  /** The id of the server whose form is open, or "new" for that of a new server. */
  const [editedId, setEditedId] = useState<string | null>(null)
  const { ssh, error } = status
  // Reads the status again when servers were still being checked.
  useFollowUp(ssh?.servers ?? [], tool)
  // Has to stay below the hooks, which React needs to run in the same order on every render. That
  // is why the follow-up above gets an empty list when there are no SSH facts.
  if (!ssh) return null

  const { client, servers } = ssh
  const ready = isUsable(status)
  // Cancelling and saving end alike: the form closes and the cards return.
  const close = () => setEditedId(null)
  // Shared by both places that render the form; they differ only in `saved`.
  const form = { access: ssh, tool, onClose: close, onSaved: close }
  return (
    <>
      <Steps>
        <Step
          n={1}
          state={client ? 'done' : 'warn'}
          title={client ? client.version || 'ssh' : `Install OpenSSH on ${OS.thisDevice}`}
          detail={client ? <BreakableText text={client.path} /> : <Note tone="warning">{error}</Note>}
        />
        <Step n={2} {...serversStep(ssh)} />
        <Step
          n={3}
          {...connectStep({ ...props, ready, proof: 'Plovin checks it by logging in to every server.' })}
        />
      </Steps>
      {ready && !connected && <ConnectButton name={name} tool={tool} testing="Logging in to the servers…" />}
      {client && (
        <MachineSection
          title="Servers"
          aside={servers.length > 0 && <Pill tone="neutral">{`${servers.length}/${MAX_SERVERS}`}</Pill>}
        >
          {servers.map(server =>
            editedId === server.id ? (
              <ServerForm key={server.id} {...form} saved={server} />
            ) : (
              <MachineCard
                key={server.id}
                machine={server}
                label={`Server ${server.name}`}
                name={server.name}
                answer={answerOf(server)}
                tool={tool}
                locked={editedId !== null}
                onEdit={() => setEditedId(server.id)}
                removal={{ remove: server.id }}
                question={
                  <>
                    Remove {server.name}? Plovin stops reaching it.
                    {server.passphrase && ` The saved passphrase is deleted from ${OS.thisDevice}.`} The key
                    and known_hosts stay as they are.
                  </>
                }
              />
            ),
          )}
          {editedId === 'new' && <ServerForm {...form} saved={null} />}
          {editedId === null && servers.length < MAX_SERVERS && (
            <>
              {!servers.length && (
                <Note>
                  Servers Plovin logs in to with {OS.thisDevice}’s ssh, with the SSH agent or a private key.
                </Note>
              )}
              <Button icon={Plus} disabled={tool.busy !== null} onClick={() => setEditedId('new')}>
                Add a server
              </Button>
            </>
          )}
        </MachineSection>
      )}
    </>
  )
}

/**
 * A missing client blocks this step, whatever the servers say. With one, the step is to do while
 * the list is empty, a warning when a server is silent, and done otherwise. For staging answering
 * and database silent it reads '2 servers saved' with 'database didn’t answer the last check.'
 */
function serversStep({ client, servers }: SshFacts): StepWords {
  if (!servers.length) {
    return {
      state: client ? 'todo' : 'blocked',
      title: 'Add a server',
      detail: 'Plovin logs in with ssh to check a server, and saves it only once it answers.',
    }
  }

  const title = `${counted(servers.length, 'server')} saved`
  // Only false counts as silent. A server whose result is still null isn't named, so a running
  // check doesn't look like a failure.
  const silentNames = servers.filter(({ reachable }) => reachable === false).map(({ name }) => name)
  if (silentNames.length) {
    const detail = `${silentNames.join(', ')} didn’t answer the last check.`
    return { state: client ? 'warn' : 'blocked', title, detail }
  }
  return { state: client ? 'done' : 'blocked', title }
}

function answerOf({ system, latencyMs }: SshServerView) {
  // Latency is compared with null, so 0 ms would still be shown, as '0.0 s'. The filter removes an
  // absent system and the false of an absent latency. With 'Linux 6.1.0 x86_64' and 420 ms the
  // answer is 'Linux 6.1.0 x86_64 · 0.4 s · answering'; with neither it is the single word.
  const facts = [system, latencyMs !== null && `${(latencyMs / 1000).toFixed(1)} s`].filter(Boolean)
  return facts.length ? [...facts, 'answering'].join(' · ') : 'Answering'
}
