/**
 * Moves features between the phases of the plan: by dragging them, with Alt and the arrow keys, or from their menus.
 * Phases that are being built take no more features.
 */
import { type DragEvent, type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import type { CuratedPhase } from '../../../../main/stages/build/plan/records'
import { moveDecision, type Place, placeByKey } from '../plan'
import type { LoadedStage05 } from '../use-stage05'
import type { Moves } from './feature-menu'

export type FeatureMoves = ReturnType<typeof useFeatureMoves>

export function useFeatureMoves(handle: LoadedStage05, phases: readonly CuratedPhase[]) {
  /** The element that holds all phases. */
  const board = useRef<HTMLDivElement>(null)
  const [draggedId, setDraggedId] = useState<string | null>(null)
  /** Where the dragged feature would be dropped. */
  const [dropPlace, setDropPlace] = useState<Place | null>(null)

  const hasBegun = (phase: number) => handle.state.begun.some(({ number }) => number === phase)

  /** Answers whether the feature has moved. */
  function move(featureId: string, place: Place): boolean {
    if (hasBegun(place.phase)) return false
    const decision = moveDecision(phases, featureId, place)
    if (decision) void handle.decide(decision)
    return decision !== null
  }

  /** The feature that was moved with the keyboard, until it has the focus again. */
  const movedByKey = useRef<string | null>(null)
  // After the move the feature is drawn as another element, or the browser has taken the focus from it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a changed plan moves a feature
  useLayoutEffect(() => {
    const id = movedByKey.current
    movedByKey.current = null
    if (id === null) return
    const button = board.current!.querySelector<HTMLElement>(`[data-feature="${CSS.escape(id)}"] button`)
    button?.focus()
  }, [phases])

  function endDrag() {
    setDraggedId(null)
    setDropPlace(null)
  }

  return {
    board,
    draggedId,
    dropPlace,
    moveByKey(event: KeyboardEvent, featureId: string) {
      if (!event.altKey || !event.key.startsWith('Arrow')) return
      event.preventDefault()
      const place = placeByKey(phases, featureId, event.key)
      if (place && move(featureId, place)) movedByKey.current = featureId
    },
    /** What makes a feature’s element draggable. */
    dragProps: (featureId: string) => ({
      draggable: true,
      onDragStart: (event: DragEvent) => {
        event.dataTransfer.setData('text/plain', featureId)
        event.dataTransfer.effectAllowed = 'move'
        setDraggedId(featureId)
      },
      onDragEnd: endDrag,
    }),
    /** Tells the browser that the dragged feature can be dropped at this place. */
    allowDrop(event: DragEvent, place: Place) {
      if (draggedId === null || hasBegun(place.phase)) return
      event.preventDefault()
      event.stopPropagation()
      if (place.phase !== dropPlace?.phase || place.index !== dropPlace.index) setDropPlace(place)
    },
    leave: () => setDropPlace(null),
    drop(event: DragEvent) {
      event.preventDefault()
      if (draggedId !== null && dropPlace) move(draggedId, dropPlace)
      endDrag()
    },
    menuOf: (featureId: string): Moves => ({
      phases: phases.filter(({ number, features }) => !features.includes(featureId) && !hasBegun(number)),
      onMove: ({ number, features }) => move(featureId, { phase: number, index: features.length }),
    }),
  }
}
