import React from 'react';
import ReactDOM from 'react-dom';
import * as zod from 'zod';
import * as OrvelSDK from '../sdk/index';
import * as globals from './base/window-size';
import * as OrvelUI from './index';

// Packages' screens use the window's own instances, and none may swap them under the others.
for (const [name, value] of Object.entries({ React, ReactDOM, OrvelSDK, zod, OrvelUI })) {
  Object.defineProperty(window, name, { value, writable: false, configurable: false });
}

Object.assign(window, { globals });
