package com.intellij.execution.process;

import com.intellij.openapi.util.Key;
import java.util.HashMap;
import java.util.Map;

public abstract class ProcessHandler {
  public static final Key<Boolean> TERMINATION_REQUESTED = new Key<>();

  private final Map<Key<?>, Object> userData = new HashMap<>();

  @SuppressWarnings("unchecked")
  public <T> T getUserData(Key<T> key) {
    return (T) userData.get(key);
  }

  public <T> void putUserData(Key<T> key, T value) {
    userData.put(key, value);
  }
}
