/** What can be done with stage 04 as a whole, in the top bar. */
import { ExternalLink, Import, RefreshCw, Sparkles } from 'lucide-react'
import { Button, type ButtonProps } from '../../ui/kit'
import { ApproveButton, type ApproveButtonProps, ApprovedActions, OnlineButton, unfinished } from '../common'
import type { LoadedStage04 } from './use-stage04'
import { designToolOf, isInFigma } from './words'

interface Actions04Props extends Pick<ApproveButtonProps, 'approve' | 'onAsk'> {
  handle: LoadedStage04
  /** The stage is approved, but an earlier one has changed since. */
  stale: boolean
  onGenerate: () => void
  onRegenerate: () => void
  /** What the user has written for the next run: an approval would leave it unsent, so it asks first. */
  unsent: string
}

export function Actions04({ handle, stale, onGenerate, onRegenerate, unsent, ...approval }: Actions04Props) {
  const { state, busy } = handle
  const { phase, mode, screens, pen } = state
  switch (phase) {
    case 'locked':
      return null
    case 'not_started':
      // The page has the primary button for this in its middle. An import can only be started there.
      return (
        mode !== 'import' && (
          <OnlineButton icon={Sparkles} disabled={busy || !pen.installed} onClick={onGenerate}>
            {mode === 'single_page' ? 'Generate page' : 'Generate screen flow'}
          </OnlineButton>
        )
      )
    case 'review':
      return (
        <>
          <OpenDesign handle={handle} />
          <ApproveButton
            handle={handle}
            label={isInFigma(state) ? 'Approve DESIGN.md' : 'Approve design.pen + DESIGN.md'}
            busy={busy || !screens.length}
            disabledReason={unfinished(state.run, state.stage)}
            unsent={unsent}
            {...approval}
          />
        </>
      )
    case 'approved':
      return (
        <>
          <OpenDesign handle={handle} variant="ghost" />
          <ApprovedActions
            again={
              stale && (
                <OnlineButton
                  icon={mode === 'import' ? Import : RefreshCw}
                  disabled={busy}
                  onClick={onRegenerate}
                >
                  {mode === 'import' ? 'Import again' : 'Regenerate with feedback'}
                </OnlineButton>
              )
            }
          />
        </>
      )
  }
}

interface OpenDesignProps extends Pick<ButtonProps, 'size' | 'variant'> {
  handle: LoadedStage04
}

/** Opens the design in its tool, once there is one. */
export function OpenDesign({ handle, size, variant }: OpenDesignProps) {
  const { state, remembered, opening, open } = handle
  const tool = designToolOf(state)
  if (!state.screens.length) return null
  // `remembered`: the screens are from an earlier visit, and can only be looked at until the newest have come.
  return (
    <Button
      size={size}
      variant={variant}
      icon={ExternalLink}
      loading={opening}
      disabled={remembered || (tool === 'Pen.dev' && !state.pen.installed)}
      onClick={open}
    >
      Open in {tool}
    </Button>
  )
}
