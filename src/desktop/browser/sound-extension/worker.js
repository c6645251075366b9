// Every window is born silent.
const silence = tab => chrome.tabs.update(tab.id, { muted: true })
chrome.tabs.onCreated.addListener(silence)
globalThis.ready = chrome.tabs
  .query({})
  .then(tabs => Promise.all(tabs.map(silence)))
  .then(() => true)

// "debugger" is only there to find the tab of a page: nothing is attached.
async function tabOf(targetId) {
  const targets = await chrome.debugger.getTargets()
  return chrome.tabs.get(targets.find(target => target.id === targetId).tabId)
}

globalThis.setMuted = async (targetId, muted) => chrome.tabs.update((await tabOf(targetId)).id, { muted })
globalThis.soundOf = async targetId => {
  const { audible, mutedInfo } = await tabOf(targetId)
  return { playing: audible, muted: mutedInfo.muted }
}
