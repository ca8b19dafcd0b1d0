// The order is behaviour: modules register their variables and listeners as they load.
import '../sdk/index';
import './console-capture';
import './window-properties';
import './styles/window.css';
import 'bootstrap';
import { createRoot } from 'react-dom/client';
import { connected } from './base/host-link';
import { installShell } from './shell/install-shell';
import { RootLayoutHost } from './shell/root-layout-host';

installShell();
// Loads the icons while the window starts: the tabs would jump aside as they come.
document.fonts.load('1rem bootstrap-icons').catch(() => {});

const container = document.getElementById('appContainer');
if (!container) throw new Error('index is missing #appContainer');

const root = createRoot(container);
const firstConnection = connected.subscribe((isConnected) => {
  if (!isConnected) return;
  firstConnection.dispose();
  root.render(
    <div>
      <RootLayoutHost />
    </div>,
  );
});
