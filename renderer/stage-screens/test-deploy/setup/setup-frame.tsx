/** What the setup’s dialogs have in common: the services that are needed, the form, and how it is saved. */
import { type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { useNavigate } from 'react-router'
import type { SetupInput } from '../../../../main/stages/test-deploy/records'
import { integrationPath } from '../../../integrations/catalog'
import { Button, Dialog, InlineAlert, reveal } from '../../../ui/kit'
import { Ready, ReadyList, type ReadyProps } from '../../common/deploy/ready'
import type { LoadedStage08 } from '../use-stage08'
import styles from './setup.module.css'

export interface SetupDialogProps {
  s: LoadedStage08
  onClose: () => void
}

export interface Service extends Omit<ReadyProps, 'action'> {
  /** Where a missing one is set up. */
  toolId?: string
}

export interface SetupFrameProps extends SetupDialogProps {
  subtitle: string
  services: readonly Service[]
  /** What is saved. Null while something is missing. */
  input: SetupInput | null
  children: ReactNode
}

export function SetupFrame({ s, onClose, subtitle, services, input, children }: SetupFrameProps) {
  const navigate = useNavigate()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function save() {
    if (!input) return
    const field = document.activeElement as HTMLElement | null
    setBusy(true)
    setError(null)
    const refusal = await s.saveSetup(input)
    if (!refusal) return onClose()
    flushSync(() => {
      setBusy(false)
      setError(refusal.message)
    })
    // It has lost the focus while nothing could be typed.
    field?.focus({ preventScroll: true })
  }

  return (
    <Dialog
      title="Test environment"
      subtitle={subtitle}
      width={600}
      busy={busy}
      onClose={onClose}
      onSubmit={save}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" loading={busy} disabled={!input}>
            {busy ? 'Saving…' : 'Save'}
          </Button>
        </>
      }
    >
      <fieldset disabled={busy} className={styles.form}>
        <ReadyList>
          {services.map(({ toolId, ...service }) => (
            <Ready
              key={service.title}
              {...service}
              action={
                toolId &&
                !service.ok && (
                  <Button
                    variant="link"
                    onClick={() => {
                      onClose()
                      void navigate(integrationPath(toolId))
                    }}
                  >
                    Open Integrations
                  </Button>
                )
              }
            />
          ))}
        </ReadyList>
        {children}
        {error && (
          <InlineAlert ref={reveal} tone="danger">
            {error}
          </InlineAlert>
        )}
      </fieldset>
    </Dialog>
  )
}
