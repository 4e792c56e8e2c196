export { initDeepLinks, registerDeepLinkHandlers } from './inbox'
