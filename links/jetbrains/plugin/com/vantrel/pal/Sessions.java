package com.vantrel.pal;

import java.util.Collections;
import java.util.Map;
import java.util.WeakHashMap;

/** Session ids by the IDE's object for a running activity. Weak keys, so that these objects can be collected. */
final class Sessions {
  private final Map<Object, String> open = Collections.synchronizedMap(new WeakHashMap<>());

  String begin(Object activity) {
    return open.computeIfAbsent(activity, ignored -> Ids.next());
  }

  String end(Object activity) {
    String session = open.remove(activity);
    return session == null ? Ids.next() : session;
  }
}
