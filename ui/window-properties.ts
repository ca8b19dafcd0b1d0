import React from 'react';
import ReactDOM from 'react-dom';
import * as zod from 'zod';
import * as OrvelSDK from '../sdk/index';
import * as OrvelUI from './index';
import * as globals from './navigation/globals';
import { getOrvelUIRoutes, registerOrvelUIRoute } from './navigation/routes/registry';
import { UILoader, UIRouter } from './shell/routing/ui-router';

const libraries = { React, ReactDOM, OrvelSDK, zod, OrvelUI };
const routing = { registerOrvelUIRoute, getOrvelUIRoutes, UIRouter, UILoader };

// Packages' screens use the window's own instances, and none may swap them under the others.
for (const [name, value] of Object.entries({ ...libraries, ...routing })) {
  Object.defineProperty(window, name, { value, writable: false, configurable: false });
}

Object.assign(window, { globals });
