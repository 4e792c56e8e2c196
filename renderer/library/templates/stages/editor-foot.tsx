/** The buttons at the end of the form for a stage or a phase: one removes it, the other closes the form. */
import { Trash2 } from 'lucide-react'
import { Button } from '../../../ui/kit'
import styles from './stages.module.css'

interface EditorFootProps {
  editable: boolean
  /** "Remove stage" */
  label: string
  /** Why it can’t be removed. Undefined when it can. */
  removeBlock?: string
  onRemove: () => void
  onCollapse: () => void
}

export const EditorFoot = ({ editable, label, removeBlock, onRemove, onCollapse }: EditorFootProps) => (
  <footer className={styles.foot}>
    {editable && (
      <>
        <Button
          variant="danger"
          size="sm"
          icon={Trash2}
          disabled={removeBlock !== undefined}
          title={removeBlock}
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
