const TONES_HZ = [880, 659.25, 880];
const TONE_GAP_SECONDS = 0.18;
const TONE_SECONDS = 0.5;
const ATTACK_SECONDS = 0.01;
const RING_EVERY_MS = 4000;

/** Rings now and again every few seconds, until the function that it returns is called. */
export function startChime(): () => void {
  if (typeof AudioContext === 'undefined') return () => {};
  const audio = new AudioContext();

  function ring(): void {
    // A page may make no sound before the user's first gesture; a later ring will be heard.
    if (audio.state === 'suspended') audio.resume().catch(() => {});
    else if (audio.state === 'running') playChime(audio);
  }

  ring();
  const timer = setInterval(ring, RING_EVERY_MS);
  return () => {
    clearInterval(timer);
    audio.close().catch(() => {});
  };
}

function playChime(audio: AudioContext): void {
  for (const [index, frequency] of TONES_HZ.entries()) {
    const start = audio.currentTime + index * TONE_GAP_SECONDS;
    const volume = new GainNode(audio, { gain: 0 });
    volume.gain.setValueAtTime(0, start);
    volume.gain.linearRampToValueAtTime(0.35, start + ATTACK_SECONDS);
    volume.gain.exponentialRampToValueAtTime(0.0001, start + TONE_SECONDS);
    const tone = new OscillatorNode(audio, { type: 'triangle', frequency });
    tone.connect(volume).connect(audio.destination);
    tone.start(start);
    tone.stop(start + TONE_SECONDS);
  }
}
