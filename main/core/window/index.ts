// The application's window: opening it, bringing it forward, and asking whoever sits before it.

export { registerAppHandlers } from './app-requests'
export { askPerson } from './question'
export { bringForward, createWindow, showWindow, type WindowSetup, windowInFront } from './window'
