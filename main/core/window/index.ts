export { type AppInfo, registerAppHandlers } from './app-requests'
export { bringForward, createWindow, showWindow, type WindowSetup } from './window'
