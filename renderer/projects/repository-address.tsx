/** Corrects where a project’s repository is: it was mistyped, it has moved, or its password has expired. */
import { GitBranch } from 'lucide-react'
import { useState } from 'react'
import { isRepository } from '../../common/repositories'
import type { Project } from '../../main/session/records'
import { useAction, useConnectivity, useProject } from '../ui/data'
import { OS } from '../ui/format'
import { Button, type ButtonProps, Dialog, Field, FormButtons, InlineAlert, Input } from '../ui/kit'
import { StageActionsGuard } from '../ui/session'
import styles from './repository-address.module.css'

interface RepositoryAddressProps extends Pick<ButtonProps, 'size' | 'variant'> {
  projectId: string
  /** What the button says that opens it. */
  children?: string
  /** What the dialog does beyond saving. */
  thenRetry?: boolean
  onMoved: (project: Project) => void
}

export function RepositoryAddress({
  projectId,
  children = 'Correct the address',
  thenRetry = false,
  onMoved,
  ...button
}: RepositoryAddressProps) {
  const [open, setOpen] = useState(false)
  return (
    <StageActionsGuard>
      <Button
        {...button}
        icon={button.variant === 'link' ? undefined : GitBranch}
        className={button.variant === 'link' ? styles.link : undefined}
        onClick={() => setOpen(true)}
      >
        {children}
      </Button>
      {open && (
        <AddressDialog
          projectId={projectId}
          save={thenRetry ? 'Save and try again' : 'Save address'}
          onMoved={onMoved}
          onClose={() => setOpen(false)}
        />
      )}
    </StageActionsGuard>
  )
}

interface AddressDialogProps {
  projectId: string
  save: string
  onMoved: (project: Project) => void
  onClose: () => void
}

function AddressDialog({ projectId, save, onMoved, onClose }: AddressDialogProps) {
  const { online } = useConnectivity()
  const project = useProject(projectId)
  const { repositoryUrl, repository } = project.data?.facts ?? {}
  const [typed, setTyped] = useState<string | null>(null)
  const address = typed ?? repositoryUrl ?? repository ?? ''
  const { busy, error, run } = useAction<'save'>()
  const isAddress = isRepository(address)

  async function submit() {
    if (!isAddress || !online) return
    const moved = await run(
      'save',
      () => window.plovin!.pipeline.moveProject(projectId, address.trim()),
      'Couldn’t save the address.',
    )
    if (!moved.ok) return
    onClose()
    onMoved(moved.data)
  }
  return (
    <Dialog
      title="Repository address"
      subtitle="For everybody who works on this project."
      icon={GitBranch}
      busy={busy !== null}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <FormButtons busy={busy !== null} onCancel={onClose} disabled={!isAddress || !online}>
          {save}
        </FormButtons>
      }
    >
      <div className={styles.form}>
        <Field
          label="Address"
          error={
            address.trim() &&
            !isAddress &&
            'Use https://host/owner/name, git@host:owner/name, or owner/name on GitHub.'
          }
        >
          <Input
            mono
            autoFocus
            spellCheck={false}
            disabled={busy !== null}
            value={address}
            onChange={event => setTyped(event.target.value)}
          />
        </Field>
        <p className={styles.hint}>
          A password in it (https://name:password@host/…) stays on {OS.thisDevice}. Clones of the same
          repository follow to the new address, with work that isn’t pushed yet. A clone of another
          repository, or one that another project uses too, stays where it is with what isn’t pushed, and a
          new one is made beside it.
        </p>
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </div>
    </Dialog>
  )
}
