// The host's start-up and shut-down order, and nothing else.
console.log('[Orvanta] There is no window to open yet.');
