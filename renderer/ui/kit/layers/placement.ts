/** Where a floating panel opens: under its trigger, or over it when there is too little room below. */

/** Between the panel and its trigger. */
const GAP_PX = 4
/** Between the panel and the window's edge. */
const EDGE = 12
const MAX_HEIGHT_PX = 360
/** With less room below, the panel opens upward, if there is more. */
const ENOUGH_BELOW_PX = 280
/** However close the trigger is to the window's edge, one entry stays visible. */
const ONE_ENTRY_PX = 32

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
  const roomBelow = room.height - trigger.bottom
  const opensUpward = roomBelow < ENOUGH_BELOW_PX && trigger.top > roomBelow
  const roomThere = opensUpward ? trigger.top : roomBelow
  return {
    ...(opensUpward ? { bottom: room.height - trigger.top + GAP_PX } : { top: trigger.bottom + GAP_PX }),
    ...(align === 'right' ? { right: room.width - trigger.right } : { left: trigger.left }),
    maxHeight: Math.max(ONE_ENTRY_PX, Math.min(MAX_HEIGHT_PX, roomThere - EDGE)),
  }
}

/** Between a menu at the pointer and the window's edge. */
const POINTER_EDGE_PX = 8

/** A menu at the pointer opens to its right and below, and turns over at the window's edges. */
export function placeAtPointer(
  pointer: { x: number; y: number },
  panel: { width: number; height: number },
  room = { width: window.innerWidth, height: window.innerHeight },
) {
  const startAlong = (start: number, size: number, end: number) =>
    start + size <= end - POINTER_EDGE_PX ? start : Math.max(POINTER_EDGE_PX, start - size)
  return {
    left: startAlong(pointer.x, panel.width, room.width),
    top: startAlong(pointer.y, panel.height, room.height),
  }
}
