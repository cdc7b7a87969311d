/** A music player of our own with the markup that the real one has. Its tracks are a minute of silence. */
export const SAMPLE_PLAYER = `<!doctype html><title>Sample player</title>
<style>ytmusic-responsive-list-item-renderer, ytmusic-player-bar { display: block; min-height: 20px }</style>
<ytmusic-responsive-list-item-renderer></ytmusic-responsive-list-item-renderer>
<script>
  const TRACKS = ['Morning', 'Blue Train', 'Commercial'];
  for (const [at, name] of TRACKS.entries()) {
    document.write('<ytmusic-responsive-list-item-renderer><a href="watch?v=' + at + '" onclick="start(' + at + '); return false">' + name +
      '</a> <ytmusic-play-button-renderer aria-label="Play ' + name + '" onclick="start(' + at + ')">▶</ytmusic-play-button-renderer>' +
      '</ytmusic-responsive-list-item-renderer>');
  }
  function silence() {
    const size = 8000 * 60;
    const words = (...values) => new Uint32Array(values);
    const parts = ['RIFF', words(36 + size), 'WAVEfmt ', words(16, 0x10001, 8000, 8000, 0x80001), 'data', words(size)];
    return URL.createObjectURL(new Blob([...parts, new Uint8Array(size).fill(128)], { type: 'audio/wav' }));
  }
  let current;
  function start(at) {
    current = at;
    video.src = silence();
    video.play();
    document.querySelector('.title').textContent = TRACKS[at] === 'Commercial' ? 'Advertisement' : TRACKS[at];
    navigator.mediaSession.metadata = new MediaMetadata({ title: TRACKS[at] });
    navigator.mediaSession.setActionHandler('nexttrack', () => start((current + 1) % 2));
  }
</script>
<ytmusic-player-bar><span class="title"></span>
  <button id="play-pause-button" aria-label="Play" onclick="video.paused ? video.play() : video.pause()">⏯</button>
</ytmusic-player-bar>
<video id="video" loop height="20"></video>
<script>
  video.onplay = video.onpause = () => (document.querySelector('button').ariaLabel = video.paused ? 'Play' : 'Pause');
</script>`;
