import type { SilenceDetector, SilenceDetectorOptions } from '../../contracts/voice/voice-capture.ts';

const SILENCE_POLL_MS = 50;
/** How many samples the loudness of one moment is taken from. */
const WINDOW = 1024;
/** Who falls quiet for a shorter time than this is still speaking: it is the gap between two syllables. */
const HOLD_MS = 150;
/** The same, counted. A busy page polls late, so both are looked at. */
const QUIET_POLLS_TO_END = HOLD_MS / SILENCE_POLL_MS;

/** Tells when somebody begins to speak, pauses and has ended, until it is stopped. */
export function startSilenceDetector(
  stream: MediaStream | null | undefined,
  options: SilenceDetectorOptions = {},
): SilenceDetector {
  const input = stream && openInput(stream);
  if (!input) return Object.freeze({ stop() {} });

  const heed = createSpeechJudge(options, performance.now());
  let timer: ReturnType<typeof setInterval> | undefined;
  function stop(): void {
    if (timer === undefined) return;
    clearInterval(timer);
    timer = undefined;
    input?.close();
  }
  timer = setInterval(() => {
    if (options.isActive && !options.isActive()) return stop();
    const level = input.level();
    options.onLevel?.(level);
    // A callback may have stopped it.
    for (const heard of timer === undefined ? [] : heed(level, performance.now())) {
      if (heard === 'onSilence' || heard === 'onNoSpeech') stop();
      options[heard]?.();
    }
  }, SILENCE_POLL_MS);
  return Object.freeze({ stop });
}

/** Reads the loudness of a stream. Undefined where sound can't be analysed. */
function openInput(stream: MediaStream) {
  let context: AudioContext | undefined;
  try {
    const audio = new AudioContext();
    context = audio;
    if (audio.state === 'suspended') audio.resume().catch(() => {});
    const analyser = new AnalyserNode(audio, { fftSize: WINDOW, smoothingTimeConstant: 0.3 });
    const source = audio.createMediaStreamSource(stream);
    source.connect(analyser);
    const samples = new Float32Array(WINDOW);
    return {
      level() {
        analyser.getFloatTimeDomainData(samples);
        return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / WINDOW);
      },
      close() {
        source.disconnect();
        if (audio.state !== 'closed') audio.close().catch(() => {});
      },
    };
  } catch {
    context?.close().catch(() => {});
    return undefined;
  }
}

type Heard = 'onSpeechStart' | 'onPause' | 'onSilence' | 'onNoSpeech';

/**
 * Tells speech from the noise of the room. It is given the level of each moment with its time, and says what has
 * begun or ended there.
 */
export function createSpeechJudge(options: SilenceDetectorOptions, startedAt: number) {
  const settings = settle(options);
  const { minimumThreshold, noiseMultiplier } = settings;
  let floor = minimumThreshold / noiseMultiplier;
  let isCalibrated = false;
  let loudRun = 0;
  let quietRun = 0;
  let hasHeardSpeech = false;
  let isSpeaking = false;
  let hasToldPause = false;
  let lastSpeechAt = 0;

  return function heed(level: number, now: number): readonly Heard[] {
    const elapsed = now - startedAt;
    const { noSpeechTimeoutMs, calibrationMs } = settings;
    if (!hasHeardSpeech && noSpeechTimeoutMs > 0 && elapsed >= noSpeechTimeoutMs) return ['onNoSpeech'];
    if (elapsed < calibrationMs) {
      floor = isCalibrated ? Math.min(floor, level) : level;
      isCalibrated = true;
    }
    const speechThreshold = Math.max(minimumThreshold, floor * noiseMultiplier);
    // Syllables that are quieter than the first one still belong to what is said.
    const endThreshold = Math.max(minimumThreshold * 0.65, floor * 1.3);
    if (isSpeaking && quietRun > 0 && now - lastSpeechAt >= HOLD_MS) isSpeaking = false;
    return level >= (isSpeaking ? endThreshold : speechThreshold) ? heedSound(now) : heedQuiet(level, now);
  };

  function heedSound(now: number): readonly Heard[] {
    quietRun = 0;
    loudRun += 1;
    if (!isSpeaking && loudRun < settings.minimumSpeechFrames) return [];
    const begins = !isSpeaking;
    isSpeaking = true;
    hasHeardSpeech = true;
    hasToldPause = false;
    lastSpeechAt = now;
    return begins ? ['onSpeechStart'] : [];
  }

  function heedQuiet(level: number, now: number): readonly Heard[] {
    loudRun = 0;
    quietRun += 1;
    if (quietRun === QUIET_POLLS_TO_END) isSpeaking = false;
    const elapsed = now - startedAt;
    if (!isSpeaking && elapsed >= settings.calibrationMs) {
      // One loud moment must not pass for the room's own noise.
      floor = 0.95 * floor + 0.05 * Math.min(level, Math.max(floor * 1.5, minimumThreshold));
    }
    if (!hasHeardSpeech) return [];
    const heard: Heard[] = [];
    const quiet = now - lastSpeechAt;
    if (!hasToldPause && quiet >= settings.segmentPauseMs) {
      hasToldPause = true;
      heard.push('onPause');
    }
    if (quiet >= settings.silenceMs && elapsed >= settings.minimumListeningMs) heard.push('onSilence');
    return heard;
  }
}

/** What is missing, zero or no number is as usual; what is too low is raised. */
function settle(options: SilenceDetectorOptions) {
  const read = (value: number | undefined, usual: number, lowest: number) =>
    Math.max(lowest, Number(value) || usual);
  const calibrationMs = read(options.calibrationMs, 400, 0);
  const silenceMs = read(options.silenceMs, 3000, 250);
  return {
    calibrationMs,
    silenceMs,
    minimumListeningMs: read(options.minimumListeningMs, silenceMs, calibrationMs),
    minimumThreshold: read(options.minimumThreshold, 0.006, 0.001),
    noiseMultiplier: read(options.noiseMultiplier, 1.7, 1),
    minimumSpeechFrames: Math.round(read(options.minimumSpeechFrames, 3, 1)),
    noSpeechTimeoutMs: read(options.noSpeechTimeoutMs, 0, 0),
    segmentPauseMs: read(options.segmentPauseMs, 600, 250),
  };
}
