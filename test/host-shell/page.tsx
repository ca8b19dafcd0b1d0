// A page with one of everything that the bridge tells apart.
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { installUIBridge } from '../../ui/base/bridge/ui-bridge';

function Form() {
  const [text, setText] = useState('ab');
  const [password, setPassword] = useState('');
  const [events, setEvents] = useState<string[]>([]);
  // Adds to the earlier list through a function, so that two events before the next render are
  // both kept. The output begins as 'ab 0'. Typing c at the end makes it 'abc 0 c:67 input:c', as
  // the key comes before the input.
  const note = (event: string) => setEvents((earlier) => [...earlier, event]);
  return (
    <>
      <input
        id="a.b"
        placeholder="Name"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onInput={({ nativeEvent }) => note(`input:${nativeEvent.data}`)}
        onKeyDown={({ key, keyCode }) => note(`${key}:${keyCode}`)}
      />
      <input
        type="password"
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      <div style={{ display: 'none' }}>
        <button type="button" id="buried" onClick={() => note('buried')}>
          Buried
        </button>
      </div>
      <output>{[text, password.length, ...events].join(' ')}</output>
    </>
  );
}

// Puts the function within reach of scripts that run in the page, which cannot import it from the
// bundle.
Object.assign(window, { installUIBridge });
createRoot(document.querySelector('main')!).render(<Form />);
