/** The foot of a form that a row opens into: removes what it is about, or closes the form. */
import { Trash2 } from 'lucide-react'
import { Button } from '../../../ui/kit'
import styles from './stages.module.css'

interface EditorFootProps {
  editable: boolean
  /** "Remove stage" */
  label: string
  /** Why it can’t be removed. */
  held?: string
  onRemove: () => void
  onCollapse: () => void
}

export const EditorFoot = ({ editable, label, held, onRemove, onCollapse }: EditorFootProps) => (
  <footer className={styles.foot}>
    {editable && (
      <>
        <Button
          variant="danger"
          size="sm"
          icon={Trash2}
          disabled={held !== undefined}
          title={held}
          onClick={onRemove}
        >
          {label}
        </Button>
        <span className={styles.footNote}>Changes apply when you save the template</span>
      </>
    )}
    <Button size="sm" className={styles.collapse} onClick={onCollapse}>
      Collapse
    </Button>
  </footer>
)
