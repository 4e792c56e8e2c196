/** The host that products are deployed to. It is optional, and saved only once its Docker has answered over ssh. */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import type { DockerFacts, RemoteView } from '../../../../common/connections'
import { OS } from '../../../ui/format'
import { Button, Checkbox, Pill } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import {
  loginInput,
  loginOf,
  MachineCard,
  MachineSection,
  Note,
  SetupForm,
  type SetupFormProps,
  SshLoginFields,
  useFollowUp,
} from '../pieces'

interface RemoteHostProps {
  docker: DockerFacts
  tool: McpToolController
}

/**
 * Shows one of three views: the form while editing, the card of a saved host, or the invitation to
 * add one. Removing a host goes through the card, with a null remote as the new setting.
 */
export function RemoteHost({ docker, tool }: RemoteHostProps) {
  const { remote, program } = docker
  // Kept here and not in the form, so a new status from a check doesn't close the form.
  const [isEditing, setIsEditing] = useState(false)
  const edit = () => setIsEditing(true)
  const close = () => setIsEditing(false)
  // A hook has to run at each render, so without a host it gets an empty list instead of being
  // skipped.
  useFollowUp(remote ? [remote] : [], tool)

  return (
    <MachineSection title="Remote host" aside={<Pill tone="neutral">Optional</Pill>}>
      {isEditing && <RemoteForm docker={docker} tool={tool} onClose={close} onSaved={close} />}
      {!isEditing && remote && (
        <>
          <MachineCard
            machine={remote}
            label="Remote host"
            access={program && (remote.lifecycle ? 'Read-only + start / stop / restart' : 'Read-only')}
            answer={answerOf(remote)}
            tool={tool}
            onEdit={edit}
            removal={{ remote: null }}
            question={
              <>
                Remove this host? The pipeline stops reaching it; Docker on {OS.thisDevice} stays connected.
                {remote.passphrase && ` The saved passphrase is deleted from ${OS.thisDevice}.`}
              </>
            }
          />
          {program?.error && <Note tone="warning">{program.error}</Note>}
        </>
      )}
      {!isEditing && !remote && (
        <>
          <Note>
            The server that containers are deployed to, for tests and for production, reached over SSH. Docker
            on {OS.thisDevice} works without it.
          </Note>
          <Button icon={Plus} disabled={tool.busy !== null} onClick={edit}>
            Add a remote host
          </Button>
        </>
      )}
    </MachineSection>
  )
}

/**
 * Joins what is known about the host's engine: "Docker 27.1.0 · linux/arm64 · answering", or just
 * "Docker · answering" without a version and platform.
 */
const answerOf = ({ version, platform }: RemoteView) =>
  [version ? `Docker ${version}` : 'Docker', platform, 'answering'].filter(Boolean).join(' · ')

interface RemoteFormProps extends Pick<SetupFormProps, 'tool' | 'onClose' | 'onSaved'> {
  docker: DockerFacts
}

/**
 * Edits a copy of the saved host, or a new one. The parent unmounts it on closing, so what was
 * typed is gone and the next opening starts from the saved host.
 */
function RemoteForm({ docker, ...form }: RemoteFormProps) {
  const { remote, program } = docker
  // The function runs only when the form opens. A later check can change docker, but it doesn't
  // overwrite what the user has typed.
  const [login, setLogin] = useState(() => loginOf(remote, docker))
  // A new host starts read-only. The checkbox is hidden without a program, but the value is still
  // sent, so saving then keeps an earlier permission.
  const [lifecycle, setLifecycle] = useState(remote?.lifecycle ?? false)
  // Falsy until the login is complete, and then so is the form's input. Once complete, it is
  // merged with lifecycle under the key remote, which is the shape that the configure call in the
  // test receives.
  const completeLogin = loginInput(login)
  return (
    <SetupForm {...form} input={completeLogin && { remote: { ...completeLogin, lifecycle } }}>
      <SshLoginFields login={login} onChange={setLogin} saved={remote} access={docker} focused />
      {program && (
        <Checkbox
          label="Allow start, stop and restart"
          description="Off keeps the MCP server read-only. Either way it can never remove containers, images or volumes."
          checked={lifecycle}
          onChange={event => setLifecycle(event.target.checked)}
        />
      )}
      <Note>
        Plovin saves the host only after reaching its Docker engine over SSH. The passphrase stays encrypted{' '}
        {OS.inKeychain}.
      </Note>
    </SetupForm>
  )
}
