/** Where a floating panel opens: under its trigger, or over it when there is too little room below. */

const GAP = 4
const EDGE = 12
const MAX_HEIGHT = 360
const ROOM_BELOW = 280
/** However close the trigger is to the window's edge, one entry stays visible. */
const ONE_ENTRY = 32

type Box = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right'>

interface Placement {
  top?: number
  bottom?: number
  left?: number
  right?: number
  maxHeight: number
}

export function placeAtTrigger(
  trigger: Box,
  align: 'left' | 'right',
  room = { width: window.innerWidth, height: window.innerHeight },
): Placement {
  const below = room.height - trigger.bottom
  const upward = below < ROOM_BELOW && trigger.top > below
  return {
    ...(upward ? { bottom: room.height - trigger.top + GAP } : { top: trigger.bottom + GAP }),
    ...(align === 'right' ? { right: room.width - trigger.right } : { left: trigger.left }),
    maxHeight: Math.max(ONE_ENTRY, Math.min(MAX_HEIGHT, (upward ? trigger.top : below) - EDGE)),
  }
}

const POINTER_EDGE = 8

/** A menu at the pointer opens to its right and below, and turns over at the window's edges. */
export function placeAtPointer(
  at: { x: number; y: number },
  panel: { width: number; height: number },
  room = { width: window.innerWidth, height: window.innerHeight },
) {
  const along = (start: number, size: number, end: number) =>
    start + size <= end - POINTER_EDGE ? start : Math.max(POINTER_EDGE, start - size)
  return { left: along(at.x, panel.width, room.width), top: along(at.y, panel.height, room.height) }
}
