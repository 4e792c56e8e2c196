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
  /** The label of the button that opens the dialog. */
  children?: string
  /** Whether `onMoved` tries again what had failed at the old address. The dialog's button says so. */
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
          saveLabel={thenRetry ? 'Save and try again' : 'Save address'}
          onMoved={onMoved}
          onClose={() => setOpen(false)}
        />
      )}
    </StageActionsGuard>
  )
}

interface AddressDialogProps {
  projectId: string
  saveLabel: string
  onMoved: (project: Project) => void
  onClose: () => void
}

function AddressDialog({ projectId, saveLabel, onMoved, onClose }: AddressDialogProps) {
  const { online } = useConnectivity()
  const project = useProject(projectId)
  const { repositoryUrl, repository } = project.data?.facts ?? {}
  // Null until the user types: the project may still be loading.
  const [typedAddress, setTypedAddress] = useState<string | null>(null)
  const savedAddress = repositoryUrl ?? repository ?? ''
  const address = typedAddress ?? savedAddress
  const isAddress = isRepository(address)
  const { busy, error, run } = useAction<'save'>()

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
      unsaved={address !== savedAddress}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <FormButtons busy={busy !== null} onCancel={onClose} disabled={!isAddress || !online}>
          {saveLabel}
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
            onChange={event => setTypedAddress(event.target.value)}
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
