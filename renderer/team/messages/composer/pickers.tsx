/** The composer's buttons that open a panel: one for emoji, one for stages and documents to attach. */
import { Layers, Smile } from 'lucide-react'
import { Button, Popover } from '../../../ui/kit'
import { AttachPicker, type AttachPickerProps } from './attach-picker'
import styles from './composer.module.css'
import { EMOJI } from './emoji'
import { ToolButton } from './tool-button'

interface EmojiButtonProps {
  disabled: boolean
  /**
   * Gets the emoji itself. The panel has been told to close by the time this is called.
   */
  onPick: (emoji: string) => void
}

export const EmojiButton = ({ disabled, onPick }: EmojiButtonProps) => (
  <Popover
    trigger={({ open, toggle }) => (
      <ToolButton label="Add an emoji" icon={Smile} disabled={disabled} expanded={open} onClick={toggle} />
    )}
  >
    {close => (
      <div className={styles.emoji}>
        {EMOJI.map(emoji => (
          <button
            key={emoji}
            type="button"
            aria-label={`Insert ${emoji}`}
            onClick={() => {
              // `close` comes first, so anything `onPick` does afterwards, such as moving the
              // focus, isn't undone by a later `close`.
              close()
              onPick(emoji)
            }}
          >
            {emoji}
          </button>
        ))}
      </div>
    )}
  </Popover>
)

/**
 * Extends the picker's own props, so a new prop of `AttachPicker` passes through `...picker`
 * without a change here.
 */
interface AttachButtonProps extends AttachPickerProps {
  disabled: boolean
}

/**
 * `onPick` is taken out of the props because the picker gets a wrapped one, which also closes the
 * panel.
 */
export const AttachButton = ({ disabled, onPick, ...picker }: AttachButtonProps) => (
  <Popover
    aria-label="Attach stage or artifact"
    trigger={({ open, toggle }) => (
      <Button
        size="sm"
        variant="ghost"
        icon={Layers}
        disabled={disabled}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={toggle}
      >
        Attach stage or artifact
      </Button>
    )}
  >
    {close => (
      <AttachPicker
        {...picker}
        onPick={(item, label) => {
          // The item is handed over before the panel closes, so if `onPick` throws, `close` isn't
          // reached.
          onPick(item, label)
          close()
        }}
      />
    )}
  </Popover>
)
