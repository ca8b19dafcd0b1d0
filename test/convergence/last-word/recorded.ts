/** Random histories that once ended against somebody's will, shortened to what that takes, by what they show. */
export const recordedHistories: Readonly<Record<string, string>> = {
  'in which an Admin with a new key has let in whom another invites in vain':
    'clock 4320 4 1 315, brokenOff 120 2 2 261, meet 4320 2 5 707, role 180 0 2 894, meet 86400 2 4 775, rotate 2 3 0 915, meet 1 0 1 687, guest 2 0 5 665, meet 60 1 3 677, meet 1440 5 0 95, recovery 180 0 0 83, link 180 1 0 905',
  'in which a removal outlives the right date, which comes after that of the invite':
    'clock 1440 4 1 608, role 3 4 3 9, meet 432000 0 0 1, role 3 4 3 6, meet 144000 0 0 1',
  'in which a guest has declined one invite long before another one is revoked':
    'role 3 0 5 369, meet 28800 5 1 546, guest 86400 5 1 390, role 120 0 1 123, settle 180 0 1 561',
  'in which an Admin has declined another invite, of which the one who let them in hears a month later':
    'role 57600 2 1 129, role 2880 4 1 243, meet 28800 0 2 448, meet 28800 2 4 255, role 57600 2 2 289',
  'in which the maker of an invite has another key before it is accepted':
    'role 180 2 0 656, rotate 180 2 0 888, role 180 2 2 308, rotate 60 3 4 480',
  'in which a clock was ahead when somebody was invited, who then declined another invite':
    'clock 3 1 1 578, role 4320 1 0 387, role 2 0 1 654, meet 180 0 0 63, clock 86400 1 5 911, role 180 0 1 899, role 28800 1 0 136, meet 28800 4 3 133',
  'in which another device has let somebody in again under an earlier key, who then declined an invite':
    'role 1 1 3 251, role 57600 1 1 908, role 86400 1 5 248, role 2 1 2 901, role 86400 0 0 728, rotate 4320 1 0 321, role 3 1 3 548, recovery 1440 4 0 252',
  'in which somebody removed is made an Admin unheard, and has declined an invite meanwhile':
    'role 4320 0 0 5, meet 1440 1 2 966, brokenOff 2880 4 5 327, role 3 5 3 78, brokenOff 180 2 0 865, guest 3 1 4 399, role 120 4 1 94',
  'in which somebody withdraws a release and invites a guest, and loses all devices before another has read them':
    'release 2 0 5 994, meet 57600 0 1 515, withdraw 60 1 1 34, role 4320 3 5 1, meet 1440 1 3 608, release 60 1 1 431, recovery 86400 5 0 357, withdraw 180 5 2 476, role 57600 5 4 823, role 1440 0 3 31, recovery 2880 5 3 804',
  'in which two lose all devices in turn, and the second had let the first in again':
    'recovery 1 4 0 835, meet 57600 5 0 625, recovery 86400 3 0 285',
  'in which that one comes to light weeks later, on a device that has lost its personal store':
    'recovery 60 5 0 386, meet 120 1 2 369, loss 60 0 2 693, meet 1440 5 0 9, meet 28800 0 2 79, recovery 57600 3 0 394',
  'who has yet to come, and is given another role long after the invite':
    'role 2 3 4 417, meet 3 0 2 94, meet 57600 5 5 486, role 57600 0 0 483',
  'in which two computers of one user have each invited somebody, and the second hears of the first a month later':
    'brokenOff 60 0 1 687, brokenOff 180 1 2 702, meet 120 3 1 462, meet 57600 1 5 185, meet 180 0 1 720, meet 2880 1 0 493',
  'in which both clocks of one user were ahead, and the key is replaced before the second is right again':
    'clock 60 4 2 928, page 1440 4 1 460, meet 180 4 5 950, rotate 60 5 4 845, page 2880 5 0 578',
  'in which somebody removed is invited again, and their next role is all that the second computer hears of it':
    'role 120 2 3 498, meet 57600 1 2 576, role 2 1 2 90, role 1440 1 1 798, role 57600 2 5 522, meet 57600 5 4 833, role 3 1 1 819',
};
