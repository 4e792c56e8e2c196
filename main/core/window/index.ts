export { registerAppHandlers } from './app-requests'
export { askPerson } from './question'
export { bringForward, createWindow, showWindow, type WindowSetup, windowInFront } from './window'
