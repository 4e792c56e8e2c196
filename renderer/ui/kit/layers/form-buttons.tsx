/** The buttons at the foot of a dialog that is a form: one cancels, the other sends it. */
import { Button, type ButtonProps } from '../controls'

interface FormButtonsProps extends Pick<ButtonProps, 'icon' | 'disabled' | 'title' | 'children'> {
  busy: boolean
  onCancel: () => void
  cancel?: Pick<ButtonProps, 'icon' | 'variant'>
}

export const FormButtons = ({ busy, onCancel, cancel, ...send }: FormButtonsProps) => (
  <>
    <Button {...cancel} disabled={busy} onClick={onCancel}>
      Cancel
    </Button>
    <Button {...send} type="submit" variant="primary" loading={busy} />
  </>
)
